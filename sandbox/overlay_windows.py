"""The windows of the overlay: each is a page above a game, and tells the game how it ends."""
import itertools
import json
import os
import time

import overlay_pages

ANSWER, GAME_PACKAGE = "orva.orva_cross_protocol.OrvaCrossMessage", "orva.orva_game_protocol.OrvaGameMessage"
SUCCESS, FAILURE = 0, 1_010_001
LONGEST_CALL = 100_000  # bytes; the platform's pipes to games take 102,392 a package
CONFIRMED, CANCELLED, TIMED_OUT, CLOSED = 1, 2, 3, 4  # how notices end


class Window:
    """A page above a game. Window and page have the same number."""
    numbers = itertools.count(1, 4)  # which leaves three for buttons

    def __init__(self, overlay, game, address, **look):
        self.overlay, self.game, self.number = overlay, game, next(self.numbers)
        overlay.windows[self.number] = self
        # A game's own launcher may go on beside it. The player is in the process that has come last.
        self.tell("open", process=overlay.processes[game][-1], resizable=True, **{"title": "", **look})
        self.tell("add", control=self.number, type="page", longest_call=LONGEST_CALL)
        self.navigate(address)

    def tell(self, command, **values):
        self.overlay.show(command, window=self.number, **values)

    def navigate(self, address):
        self.tell("navigate", control=self.number, address=address, ca_file=os.environ.get("ORVA_CA_FILE", ""))

    def run(self, script):
        self.tell("script", control=self.number, code=script)

    def close(self):
        self.tell("close")
        self.overlay.forget(self)

    def answer(self, command, field, **values):
        self.overlay.answer(self.game, ANSWER, cmd=command, **{field: {"game_id": self.game, **values}})

    # What the screen says. A window that has to wait for its page shows itself then.
    def on_shown(self, event):
        pass

    def on_loaded(self, event):
        self.tell("show", visible=True)

    def on_failed(self, event):
        self.close()
        self.on_closed(event)

    def on_called(self, event):
        pass

    def on_clicked(self, event):
        pass

    def on_closed(self, event):
        self.overlay.forget(self)


class Page(Window):
    """A page that a game has opened. The player can close it."""
    WIDTH, HEIGHT = 800, 600  # where the game leaves it to the platform

    def __init__(self, overlay, game, browser_id, url, width, height, has_back_button, has_refresh_button, **_):
        super().__init__(overlay, game, url, width=width or self.WIDTH, height=height or self.HEIGHT, bar=True)
        self.id, self.is_shown, self.navigations = browser_id, False, 0
        for control, text, wanted in ((1, "‹", has_back_button), (2, "⟳", has_refresh_button)):
            if wanted:
                self.tell("add", control=self.number + control, type="button", text=text)
        self.tell("show", visible=True)

    def reply(self, command, field, **values):
        self.answer(command, field, browser_id=self.id, **values)

    def reply_to_navigations(self, result):
        for _ in range(self.navigations):
            self.reply("ORVA_CT_NAVIGATE_RESPONSE", "navigate_web_response", result=result)
        self.navigations = 0

    def on_shown(self, event):
        if not self.is_shown:
            self.is_shown = True
            self.reply("ORVA_CT_CREATE_BROWSER_RESPONSE", "create_browser_response", result=SUCCESS)

    def on_loaded(self, event):
        is_barred = event["address"] == "about:blank"
        self.reply_to_navigations(FAILURE if is_barred else SUCCESS)

    def on_failed(self, event):
        self.reply_to_navigations(FAILURE)

    def on_clicked(self, event):
        if event["control"] == self.number + 1:
            self.tell("back", control=self.number)
        else:
            self.run("location.reload()")

    def on_called(self, event):
        value = event["json"]
        try:
            json.loads(value)  # and stays as the page has written it: another spelling may be longer
        except (ValueError, RecursionError):
            value = json.dumps(value, ensure_ascii=False)
        self.reply("ORVA_CT_SEND_WEB_EVENT", "browser_web_event", event_name=event["name"],
                   event_param=f'{{"data": {value}}}')

    def on_closed(self, event):
        super().on_closed(event)
        self.reply_to_navigations(FAILURE)
        if self.is_shown:
            self.reply("ORVA_CT_CLOSE_BROWSER_RESPONSE", "close_browser_response", result=SUCCESS)
        else:
            self.reply("ORVA_CT_CREATE_BROWSER_RESPONSE", "create_browser_response", result=FAILURE)

    def close_as_asked(self):
        self.tell("close")
        self.on_closed(None)
        if not self.is_shown:
            self.reply("ORVA_CT_CLOSE_BROWSER_RESPONSE", "close_browser_response", result=SUCCESS)


class Notice(Window):
    def __init__(self, overlay, game, fields):
        super().__init__(overlay, game, overlay_pages.notice(fields), popup=True, title=fields["title"] or "Notice",
                         position=fields["position"], width=fields["width"], height=fields["height"])
        self.fields, self.end = fields, None
        self.key = fields["window_id"], fields["event_tag"]

    def on_loaded(self, event):
        super().on_loaded(event)
        if self.fields["duration"]:
            self.end = time.monotonic() + self.fields["duration"]

    def on_called(self, event):
        how = int(event["json"])
        if not {CONFIRMED: self.fields["confirm_closes"], CANCELLED: self.fields["cancel_closes"]}.get(how, True):
            return self.reply(how)
        return self.finish(how)

    def on_closed(self, event):
        super().on_closed(event)
        self.reply(CLOSED)

    def reply(self, how):
        self.answer("ORVA_CT_POPUP_WINDOW_RESPONSE", "popup_window_response", response=how,
                    **{name: self.fields[name] for name in ("window_id", "event_tag", "window_type")})

    def finish(self, how):
        self.close()
        self.reply(how)


class TextWindow(Window):
    """The window in which a player types the text that a game has asked for."""

    def __init__(self, overlay, game, fields):
        super().__init__(overlay, game, overlay_pages.text_window(fields), bar=True, width=460, height=190,
                         title=overlay_pages.text_window_title(fields))
        self.is_shown = False

    def tell_game(self, command, field, **values):
        self.overlay.answer(self.game, GAME_PACKAGE, cmd=command, **{field: {"game_id": self.game, **values}})

    def on_shown(self, event):
        if not self.is_shown:
            self.is_shown = True
            self.run("field.focus()")
            self.tell_game("ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT", "show_soft_keyboard_response", result=SUCCESS,
                           wnd_handler=event["handle"])

    def on_called(self, event):
        self.close()
        if event["name"] == "text":
            self.finish(result=SUCCESS, input_text=json.loads(event["json"]))
        else:
            self.finish(result=FAILURE)

    def on_closed(self, event):
        super().on_closed(event)
        self.finish(result=FAILURE)

    def finish(self, **result):
        self.tell_game("ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT", "soft_keyboard_input_result", **result)


class Candidates(Window):
    """The list of texts that an input method offers for the typed keys."""
    HEIGHT, LETTER, BESIDE_WORD, BORDERS = 52, 15, 28, 20  # in pixels

    def __init__(self, overlay, game):
        super().__init__(overlay, game, overlay_pages.candidates(), popup=True, title="Candidates", width=1,
                         height=self.HEIGHT)
        self.place, self.document, self.is_loaded = (0, 0), None, False

    def on_loaded(self, event):
        self.is_loaded = True
        self.update()

    def update(self, **changes):
        self.__dict__.update(changes)
        if self.is_loaded and self.document:
            words = [entry["candidate"] for entry in self.document["candidate_list"] or ()]
            typed = self.document["composition_text"]
            width = self.BORDERS + max(self.LETTER * len(typed),
                                       sum(self.BESIDE_WORD + self.LETTER * len(word) for word in words))
            self.run(overlay_pages.show_candidates(typed, words))
            self.tell("place", left=self.place[0], top=self.place[1], width=width, height=self.HEIGHT)
            self.tell("show", visible=bool(words or typed))
