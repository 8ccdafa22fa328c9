// The player writes into the game with an input method, as people do for Chinese.
//
//   text_input LIBRARY
#include <string>

#include "game.h"
#include "lake.h"
#include "orva/text_input.h"

namespace {

/// The line that the player writes. Text from an input method comes as events; all other keys come
/// to the window as usual.
class Wish final : public pelmo::IOrvaEvent {
 public:
  static constexpr int kLeft = 180, kTop = 190;

  explicit Wish(const pelmo::OrvaLibrary& orva) : orva_(orva) {
    orva_.RegisterEvent(pelmo::kOrvaIMEHelperTextInputSelectedResult, this);
  }
  ~Wish() { orva_.UnregisterEvent(pelmo::kOrvaIMEHelperTextInputSelectedResult, this); }
  Wish(const Wish&) = delete;
  Wish& operator=(const Wish&) = delete;

  const std::string& text() const { return text_; }
  bool is_complete() const { return is_complete_; }

  void Type(const std::string& key) {
    if (key == "\r") {
      is_complete_ = !text_.empty();
    } else if (key == "\b") {
      RemoveLast();
    } else if (!key.empty() && key[0] >= ' ' && key[0] != 0x7F) {
      text_ += key;
    }
  }

  void Draw(cairo_t* to) const {
    cairo_rectangle(to, kLeft, kTop, Lake::kWidth - 2 * kLeft, 56);
    cairo_set_source_rgba(to, 0.99, 0.96, 0.9, 0.92);
    cairo_fill(to);
    cairo_select_font_face(to, "WenQuanYi Micro Hei", CAIRO_FONT_SLANT_NORMAL,
                           CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(to, 28);
    cairo_set_source_rgba(to, 0.23, 0.16, 0.25, text_.empty() ? 0.5 : 1);
    cairo_move_to(to, kLeft + 20, kTop + 38);
    cairo_show_text(to, text_.empty() ? "A wish for your lantern" : (text_ + "|").c_str());
  }

 private:
  void OnOrvaEvent(std::uint32_t, pelmo::EventBase* event) override {
    text_ += static_cast<pelmo::OrvaIMEHelperTextInputSelectedResult*>(event)->content.text();
  }

  /// Removes the last character, which in UTF-8 is a first byte and the bytes that continue it.
  void RemoveLast() {
    while (!text_.empty() && (text_.back() & 0xC0) == 0x80) text_.pop_back();
    if (!text_.empty()) text_.pop_back();
  }

  const pelmo::OrvaLibrary& orva_;
  std::string text_;
  bool is_complete_ = false;
};

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return Fail("usage: text_input LIBRARY");
  pelmo::OrvaLibrary orva(argv[1]);
  if (!Start(orva)) return Fail("the library does not start");
  if (AwaitPlayer(orva) == 0) return Fail("nobody plays");

  Lake lake("Wishes");
  Wish wish(orva);
  bool is_closed = false;
  const auto play_until = [&](const auto& done) {
    PlayUntil(orva, [&] {
      for (const Lake::Input& input : lake.TakeInput()) {
        if (input.what == Lake::Input::kText) wish.Type(input.text);
        is_closed |= input.what == Lake::Input::kClose;
      }
      lake.Draw([&](cairo_t* to) { wish.Draw(to); });
      return is_closed || done();
    });
  };

  // An input method writes for the window that has the keyboard.
  play_until([&] { return lake.has_keyboard(); });
  auto* input_method = orva.Component<pelmo::OrvaIMEHelper>();
  input_method->EnableMultiLanguagesInput(true, {});
  // The platform shows what the input method offers: here, below the line.
  input_method->SetCandidateListWindowPosition({Wish::kLeft + 20, Wish::kTop + 64});
  Say("Write a wish, with an input method or without, and press Return");
  play_until([&] { return wish.is_complete(); });
  input_method->EnableMultiLanguagesInput(false, {});
  Say("The player has written: %s", wish.text().c_str());
  orva.Finalize();
}
