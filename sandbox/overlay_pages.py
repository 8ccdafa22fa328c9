"""What the overlay shows of its own: notices, the window to type text in, the list of candidates.

Each is a web page in one address. Pages answer with `orva.call(NAME, JSON)`.
"""
import base64
import html
import json
import re

STYLE = """
* { box-sizing: border-box; margin: 0 }
html { height: 100%; cursor: default; user-select: none; overflow: hidden }
body { height: 100%; display: flex; flex-direction: column; background: #f7f9fd; color: #1b2130;
       border: 1px solid #c3cbdb; font: 13px/1.4 "Noto Sans CJK SC", "WenQuanYi Micro Hei", sans-serif }
button { border: 0; border-radius: 5px; padding: 5px 22px; background: #dde4f1; color: #1b2130; font: inherit }
button:hover { filter: brightness(1.06) }
button.main { background: #3d7dff; color: #fff }
"""
NOTICE_STYLE = """
h1 { padding: 8px 12px 4px; font-size: 14px }
#close { position: absolute; top: 5px; right: 6px; width: 22px; height: 22px; padding: 0; background: none;
         color: #6a7690; font-size: 18px; line-height: 20px }
p { flex: 1; min-height: 0; overflow: hidden; padding: 10px 6px 0 8px; white-space: pre-wrap; line-height: 1.8 }
h1 ~ p { padding: 0 12px; line-height: 1.4 }
footer { padding: 4px 0 10px; text-align: center }
"""
TEXT_STYLE = """
body { padding: 18px; gap: 14px; font-size: 15px }
p { flex: 1; overflow: hidden }
input { width: 100%; padding: 9px 11px; border: 1px solid #c3cbdb; border-radius: 6px; background: #fff; font: inherit }
input:focus { outline: 2px solid #8fb4ff; border-color: #3d7dff }
footer { display: flex; justify-content: flex-end; gap: 10px }
"""
CANDIDATES_STYLE = """
body { padding: 5px 10px; font-size: 15px; white-space: nowrap }
#typed { color: #6a7690; font-size: 13px }
#list span { margin-right: 14px }
#list span:first-child { color: #2563eb }
"""
CANDIDATES_SCRIPT = """
function show(typed, words) {
  document.getElementById('typed').textContent = typed;
  document.getElementById('list').replaceChildren(...words.map((word, i) => {
    const item = document.createElement('span');
    item.textContent = `${i + 1} ${word}`;
    return item;
  }));
}
"""
WORDS = (("OK", "Cancel", "Enter text"), ("确定", "取消", "输入文字"), ("確定", "取消", "輸入文字"))

MARKUP = re.compile(r'&lt;(?:(?P<line>br)/?|(?P<end>/font)|font size="(?P<size>\d{1,2})"'
                    r'|font color="0x(?P<color>[0-9a-fA-F]{6})")&gt;')


def markup(text):
    """Keeps only line breaks, sizes and colours of the markup, since these texts may come from games."""
    def tag(found):
        if found["line"]:
            return "<br>"
        if found["end"]:
            return "</span>"
        blue, green, red = re.findall("..", found["color"] or "000000")  # 0x0000ff is a red
        style = f"font-size:{found['size']}px" if found["size"] else f"color:#{red}{green}{blue}"
        return f'<span style="{style}">'
    return MARKUP.sub(tag, html.escape(text, quote=False))


def address(style, body, script=""):
    page = f"<!doctype html><meta charset=utf-8><style>{STYLE}{style}</style>{body}<script>{script}</script>"
    return "data:text/html;base64," + base64.b64encode(page.encode()).decode()


def notice(fields):
    def button(text, answer, attributes):
        return f"<button {attributes} onclick=\"orva.call('answer', '{answer}')\">{html.escape(text)}</button>"
    title, close = fields["title"], fields["has_close_button"]
    buttons = [button(fields[name], answer, look) for name, answer, look in
               (("confirm_button", 1, "class=main"), ("cancel_button", 2, "")) if fields[name]]
    return address(NOTICE_STYLE, (f"<h1>{html.escape(title)}</h1>" if title else "")
                   + (button("×", 4, "id=close") if close else "") + f"<p>{markup(fields['desc'])}</p>"
                   + (f"<footer>{' '.join(buttons)}</footer>" if buttons else ""))


def text_window(fields):
    confirm, cancel, _ = WORDS[fields["text_language"] % len(WORDS)]
    kind = "password" if fields["is_password"] else "text"
    script = """
      const field = document.querySelector('input');
      const answer = () => orva.call('text', JSON.stringify(field.value));
      const insert = text => field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end');
      field.onkeydown = event => { if (event.key === 'Enter' && !event.isComposing) answer(); };
      field.focus();
      field.select();"""
    return address(TEXT_STYLE, f"<p>{html.escape(fields['tips_text'])}</p>"
                   f"<input type={kind} value=\"{html.escape(fields['original_text'])}\">"
                   f"<footer><button onclick=\"orva.call('cancel', '')\">{cancel}</button>"
                   f"<button class=main onclick=answer()>{confirm}</button></footer>", script)


def text_window_title(fields):
    return WORDS[fields["text_language"] % len(WORDS)][2]


def candidates():
    return address(CANDIDATES_STYLE, "<div id=typed></div><div id=list></div>", CANDIDATES_SCRIPT)


def show_candidates(typed, words):
    return f"show({json.dumps(typed)}, {json.dumps(words)})"
