/*
 * Turns a game's request into the fixed-size package that the overlay reads. One table maps the
 * game's commands to the overlay's, and another says at which offset each request field goes; both
 * are resolved into plans of protobuf descriptors on first use. FillOverlayPackage writes the
 * header, copies the planned fields and then lets Complete add what can't be copied, such as
 * addresses and notices. A failing step spoils the whole package, so the caller must not send it.
 * Packages start as zeros, and texts rely on that for their endings.
 */
#include "overlay/package.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/redact.h"
#include "core/platform_info.h"
#include "overlay/jump_url.h"
#include "overlay/popup.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;

// PlanOf uses the position of a row as an index, so commands must be passed as references into
// this array. `request` must be the exact name of a field of GameMessage: a wrong one throws as
// soon as the first plan is needed, whichever command that is for.
constexpr OverlayCommand kCommands[] = {
    {ORVA_GT_CREATE_BROWSER_REQUEST, 30003, "ForwardCreateBrowserRequest", "create_browser_request",
     true},
    {ORVA_GT_NAVIGATE_REQUEST, 30004, "ForwardNavigateRequest", "navigate_web_request", true},
    {ORVA_GT_CLOSE_BROWSER_REQUEST, 30005, "ForwardCloseBrowserRequest", "close_browser_request",
     true},
    {ORVA_GT_DISPLAY_CROSS_DIALOG, 30001, "ForwardDisplayCrossDialog", "display_cross_dialog",
     true},
    {ORVA_GT_UPDATE_GAME_SOURCE_STATE, 30006, "ForwardUpdateGameSourceState",
     "update_game_source_state", true},
    {ORVA_GT_GAME_ACHIEVEMENT_UNLOCK, 30007, "ForwardAchievementUnlocked",
     "game_achievement_unlock", true},
    {ORVA_GT_SHOW_POPUP_WINDOW, 30009, "ForwardShowPopupWindow", "show_popup_window", true},
    {ORVA_GT_CLOSE_POPUP_WINDOW, 30010, "ForwardClosePopupWindow", "close_popup_window", true},
    {ORVA_GT_SET_NOTIFY_WINDOW_POSITION, 30011, "ForwardSetNotifyWindowPosition",
     "set_notify_windows_position", true},
    {ORVA_GT_SHOW_SOFT_KEYBOARD, 30018, "ForwardShowSoftKeyboard", "show_soft_keyboard", false},
    {ORVA_GT_CHANGE_INPUT_LANGUAGE_RESPONSE, 30019, "ForwardInputLanguageChangeResponse",
     "input_language_change_response", false},
    {ORVA_GT_INPUT_LANGUAGE_STATE_CHANGED, 30020, "ForwardInputLanguageStateChange",
     "input_language_state", false},
    {ORVA_GT_INPUT_LANGUAGE_CANDIDATELIST_CHANGED, 30021,
     "ForwardInputLanguageCandidateListChanged", "input_language_candidate_list", false},
    {ORVA_GT_INPUT_LANGUAGE_SELECT_RESULT, 30022, "ForwardInputLanguageSelectResult",
     "input_language_select_result", false},
    {ORVA_GT_GAME_ENABLE_MULTI_LANGUAGES_INPUT, 30023, "ForwardEnableMultiLanguagesInput",
     "enable_multi_languages_input", false},
    {ORVA_GT_SET_CANDIDATELIST_WINDOW_POSITION, 30024, "ForwardSetCandidateListWindowPosition",
     "candidate_list_window_position", false},
    {ORVA_GT_SHOW_USERSPACE_TIPS, 30027, "ForwardShowUserspaceTips", "show_userspace_tips", false}};

/// Where a field of the request goes, "message.field" for one in a message of its own. Numbers have
/// 4 or 8 bytes, texts all others.
struct Place {
  uint32_t command;
  uint16_t offset;
  // The room of a text includes its ending zero, so 2048 holds up to 2047 bytes.
  uint16_t size;
  std::string_view field;
};

// The room from offset 40 to the end, 11,616 bytes. With this size, a text at a higher offset
// could run past the package.
constexpr uint16_t kToTheEnd = kOverlayPackageSize - 40;

// Rows with the same command form one package, so their ranges must not overlap. Complete fills
// some of the gaps: for 30003 the address takes bytes 48 to 2095, just before window_type at 2096.
// Some packages repeat a value, such as game_id at 28 and 4140 in 30018. Every command needs a
// game_id row, on which RequestedGame relies.
constexpr Place kPlaces[] = {{30003, 28, 8, "game_id"},
                             {30003, 36, 4, "browser_id"},
                             {30003, 40, 4, "width"},
                             {30003, 44, 4, "height"},
                             {30003, 2096, 4, "window_type"},
                             {30003, 2100, 4, "has_back_button"},
                             {30003, 2104, 4, "has_refresh_button"},

                             {30004, 28, 8, "game_id"},
                             {30004, 36, 4, "browser_id"},

                             {30005, 28, 8, "game_id"},
                             {30005, 36, 4, "browser_id"},

                             {30001, 28, 8, "game_id"},
                             {30001, 36, 4, "is_show"},
                             {30001, 40, 4, "cross_type"},

                             {30006, 28, 8, "game_id"},
                             {30006, 36, 4, "source_state"},
                             {30006, 40, 2048, "source_param"},

                             {30007, 28, 8, "game_id"},
                             {30007, 36, 2048, "achievement_json"},

                             {30009, 28, 8, "game_id"},
                             {30009, 36, 4, "window_id"},
                             {30009, 40, 4, "event_tag"},
                             {30009, 48, 4, "window_type"},

                             {30010, 28, 8, "game_id"},
                             {30010, 36, 4, "window_id"},
                             {30010, 40, 4, "event_tag"},
                             {30010, 44, 4, "window_type"},

                             {30011, 28, 8, "game_id"},
                             {30011, 36, 4, "window"},
                             {30011, 40, 4, "position"},
                             {30011, 44, 4, "horizontal_inset"},
                             {30011, 48, 4, "vertical_inset"},

                             {30018, 28, 8, "game_id"},
                             {30018, 36, 4, "is_show"},
                             {30018, 40, 4, "is_password"},
                             {30018, 44, 2048, "original_text"},
                             {30018, 2092, 2048, "tips_text"},
                             {30018, 4140, 8, "game_id"},
                             {30018, 4148, 4, "language_state.language_id"},
                             {30018, 4152, 4, "language_state.state"},
                             {30018, 4156, 4, "is_mini_window"},
                             {30018, 4160, 4, "position_left"},
                             {30018, 4164, 4, "position_top"},
                             {30018, 4168, 4, "show_text_language"},

                             {30019, 28, 8, "game_id"},
                             {30019, 36, 4, "language_id"},
                             {30019, 40, 4, "result"},
                             {30019, 44, 8, "game_id"},
                             {30019, 52, 4, "language_id"},
                             {30019, 56, 4, "language_state.state"},

                             {30020, 28, 8, "game_id"},
                             {30020, 36, 4, "language_id"},
                             {30020, 40, 4, "state"},

                             {30021, 28, 8, "game_id"},
                             {30021, 36, 4, "language_id"},
                             {30021, 40, kToTheEnd, "candidate_list_json"},

                             {30022, 28, 8, "game_id"},
                             {30022, 36, 4, "language_id"},
                             {30022, 40, kToTheEnd, "select_result"},

                             {30023, 28, 8, "game_id"},
                             {30023, 36, 8, "orva_id"},
                             {30023, 44, 4, "is_enabled"},
                             {30023, 48, 4, "language_id"},

                             {30024, 28, 8, "game_id"},
                             {30024, 36, 8, "orva_id"},
                             {30024, 44, 4, "position_left"},
                             {30024, 48, 4, "position_top"},

                             {30027, 28, 8, "game_id"},
                             {30027, 36, 8, "orva_id"},
                             {30027, 44, 8, "sw_id"}};

// What people only read may lose its end. An address or JSON would be wrong without it, and a text
// that the player edits would come back to the game as if the player had cut it.
constexpr std::string_view kReadByPeople[] = {"tips_text", "select_result"};

// Never returns null. A name that the protocol lacks is a mistake in the tables, and it shows up
// while the plans are made, before any field is copied.
const FieldDescriptor* FindField(const google::protobuf::Descriptor* message,
                                 std::string_view name) {
  const FieldDescriptor* field = message->FindFieldByName(std::string(name));
  if (field == nullptr) throw std::logic_error("no field " + std::string(name));
  return field;
}

/// A field with its descriptors, which are looked up only once: while a player types, packages are
/// made many times a second.
struct Copy {
  const FieldDescriptor* outer;  // the message in the request that holds the field, or null
  const FieldDescriptor* field;
  uint16_t offset;
  uint16_t size;
  bool may_be_cut;
};

struct Plan {
  const FieldDescriptor* request;
  std::vector<Copy> copies;
};

Plan MakePlan(const OverlayCommand& command) {
  Plan plan{FindField(GameMessage::descriptor(), command.request), {}};
  for (const Place& place : kPlaces) {
    if (place.command != command.command) continue;
    const google::protobuf::Descriptor* message = plan.request->message_type();
    const FieldDescriptor* outer = nullptr;
    std::string_view name = place.field;
    // "language_state.state" becomes the outer field language_state and the name state, which is
    // looked up in the outer one's type. Only one level works: a second dot would stay in the name
    // and the lookup would throw.
    if (const size_t dot = name.find('.'); dot != name.npos) {
      outer = FindField(message, name.substr(0, dot));
      message = outer->message_type();
      name.remove_prefix(dot + 1);
    }
    plan.copies.push_back({outer, FindField(message, name), place.offset, place.size,
                           std::ranges::count(kReadByPeople, name) != 0});
  }
  return plan;
}

// The first call makes the plans of all commands, and C++ lets only one thread do it while others
// wait. The vector is never destroyed, so threads still running at exit can go on using it.
const Plan& PlanOf(const OverlayCommand& command) {
  static const auto& plans = *[] {
    auto* made = new std::vector<Plan>;
    for (const OverlayCommand& each : kCommands) made->push_back(MakePlan(each));
    return made;
  }();
  // Valid only for an element of kCommands, such as FindOverlayCommand returns; a copy of one has
  // an address outside the array.
  return plans[static_cast<size_t>(&command - kCommands)];
}

// For a request that isn't set, protobuf gives the default instance, so callers can read the
// result without a null check.
const Message& RequestIn(const GameMessage& envelope, const Plan& plan) {
  return envelope.GetReflection()->GetMessage(envelope, plan.request);
}

// Widens a number to 64 bits; Put then keeps the low bytes that the place has room for. The
// default case is for uint32 fields alone: protobuf ends the program when GetUInt32 meets another
// type, so a new kind of field needs its own case.
uint64_t Number(const Message& message, const FieldDescriptor* field) {
  const google::protobuf::Reflection& values = *message.GetReflection();
  switch (field->cpp_type()) {
    case FieldDescriptor::CPPTYPE_BOOL:
      return values.GetBool(message, field);
    case FieldDescriptor::CPPTYPE_ENUM:
      return static_cast<uint64_t>(values.GetEnumValue(message, field));
    case FieldDescriptor::CPPTYPE_UINT64:
      return values.GetUInt64(message, field);
    default:
      return values.GetUInt32(message, field);
  }
}

bool CopyField(const Copy& copy, const Message& request, OverlayPackage* package) {
  const Message& message =
      copy.outer != nullptr ? request.GetReflection()->GetMessage(request, copy.outer) : request;
  if (copy.field->cpp_type() != FieldDescriptor::CPPTYPE_STRING) {
    package->Put(copy.offset, Number(message, copy.field), copy.size);
    return true;
  }
  // GetStringReference may return a reference to this, so it has to live as long as `text`.
  std::string scratch;
  const std::string& text =
      message.GetReflection()->GetStringReference(message, copy.field, &scratch);
  if (!copy.may_be_cut) return package->PutWholeText(copy.offset, copy.size, text);
  package->PutText(copy.offset, copy.size, text);
  return true;
}

// Fields that are not copied from the request

template <typename Request>
bool PutAddress(std::string_view step, size_t offset, const Request& request,
                OverlayPackage* package) {
  // The length is checked after GetJumpUrl has added its parameters, so an address that the game
  // sent with fewer than 2048 bytes can still be refused. An empty one stays empty and passes.
  const std::string url = GetJumpUrl(request.game_id(), request.url());
  ORVA_LOG(kTrace, "[OrvaCrossMgr]{}, url = [{}]", step, Redact(url));
  return package->PutWholeText(offset, 2048, url);
}

// cross_type and is_show are already in the package. This adds the one parameter that belongs to
// the type: `backup` for a friend list, `game_playing_state` for live commenting. With another
// type the package is refused.
bool PutDialog(const ::orva::orva_common_protocol::OrvaDisplayCrossDialog& request,
               OverlayPackage* package) {
  using namespace ::orva::orva_common_protocol;
  const int type = request.cross_type();
  ORVA_LOG(kTrace, "[OrvaCrossMgr]ForwardDisplayCrossDialog, cross_type = [{}], is_show = [{}]",
           type, int{request.is_show()});
  if (type != CROSS_FRIEND_LIST && type != CROSS_LIVE_COMMENTING) {
    return ORVA_FAIL(false, "[OrvaCrossMgr]ForwardDisplayCrossDialog, cross_type[{}] is invalid",
                     type);
  }
  package->Put(44, 4);  // the size of what follows
  package->Put(48, type == CROSS_FRIEND_LIST ? request.friend_list().backup()
                                             : request.live_commenting().game_playing_state());
  return true;
}

// Fills places that the rows for 30009 leave open: the position at 44, between event_tag and
// window_type, and the sizes, duration and texts from 52 on. MakePopupNotice decides from the
// window type and the game's parameter; without a notice the package is refused. The texts here
// may lose their end.
bool PutNotice(const OrvaShowPopupWindow& request, OverlayPackage* package) {
  const auto notice = MakePopupNotice(request.window_type(), request.custom_param());
  if (!notice) {
    return ORVA_FAIL(false, "[OrvaCrossMgr]ForwardShowPopupWindow, invalid window type[{}]",
                     request.window_type());
  }
  package->Put(44, notice->position);
  package->Put(52, notice->width);
  package->Put(56, notice->height);
  package->Put(64, notice->duration);
  for (const size_t flag : {68, 72, 76}) package->Put(flag, 1);  // every button closes it
  package->PutText(80, 64, notice->title);
  package->PutText(144, 1024, notice->desc);
  package->PutText(3216, 64, notice->confirm_button);
  return true;
}

uint32_t PlatformTextLanguage() {
  OrvaBaseString language;
  OrvaPlatformInfo::Instance().GetPlatformLanguage(&language);
  if (platform::SameName(std::string_view(language), "zh_CN")) return 1;
  return platform::SameName(std::string_view(language), "zh_HK") ? 2 : 0;
}

void LogRequest(const GameMessage& envelope) {
  if (envelope.cmd() == ORVA_GT_UPDATE_GAME_SOURCE_STATE) {
    const auto& request = envelope.update_game_source_state();
    ORVA_LOG(kTrace,
             "[OrvaCrossMgr]ForwardUpdateGameSourceState, game_id = [{}], source_state = [{}], "
             "source_param = [{}]",
             request.game_id(), int{request.source_state()}, Redact(request.source_param()));
  } else if (envelope.cmd() == ORVA_GT_SET_NOTIFY_WINDOW_POSITION) {
    const auto& request = envelope.set_notify_windows_position();
    ORVA_LOG(kTrace,
             "[OrvaCrossMgr]ForwardSetNotifyWindowPosition,dwPosition:{}dwHorizontal_inset:{},"
             "dwVertical_inset:{}",
             int{request.position()}, request.horizontal_inset(), request.vertical_inset());
  } else if (envelope.cmd() == ORVA_GT_SHOW_USERSPACE_TIPS) {
    const auto& request = envelope.show_userspace_tips();
    ORVA_LOG(kTrace, "[OrvaCrossMgr]ForwardShowUserspaceTips, gameid:{}, sw_id:{}, player_id:{}",
             request.game_id(), request.sw_id(), request.orva_id());
  }
}

// Must run after the fields are copied, because it may replace one of them. False means that the
// package can't be used, even though parts of it are filled.
bool Complete(const OverlayCommand& command, const GameMessage& envelope, OverlayPackage* package) {
  switch (command.game_command) {
    case ORVA_GT_CREATE_BROWSER_REQUEST:
      return PutAddress(command.name, 48, envelope.create_browser_request(), package);
    case ORVA_GT_NAVIGATE_REQUEST:
      return PutAddress(command.name, 40, envelope.navigate_web_request(), package);
    case ORVA_GT_DISPLAY_CROSS_DIALOG:
      return PutDialog(envelope.display_cross_dialog(), package);
    case ORVA_GT_SHOW_POPUP_WINDOW:
      return PutNotice(envelope.show_popup_window(), package);
    case ORVA_GT_SHOW_SOFT_KEYBOARD:
      // The copied 0 at 4168 gives way to the platform's language; with zh_CN it becomes 1.
      // Another value from the game stays.
      if (envelope.show_soft_keyboard().show_text_language() == 0) {
        package->Put(4168, PlatformTextLanguage());
      }
      return true;
    default:
      LogRequest(envelope);
      return true;
  }
}

}  // namespace

// The caller keeps offset + size within the package and size at most 8, the bytes that `value`
// has. With 4 bytes the low half is kept: 30005, or 0x7535, is stored as 35 75 00 00.
void OverlayPackage::Put(size_t offset, uint64_t value, size_t size) {
  // Little-endian, as all systems are that this runs on.
  std::memcpy(bytes_.data() + offset, &value, size);
}

// Writes no zero itself: the ending is a zero that the new package already holds, so a short text
// put over a longer one would keep the old tail. `size` must be at least 1. A zero inside the text
// ends it early.
void OverlayPackage::PutText(size_t offset, size_t size, std::string_view text) {
  text = text.substr(0, text.find('\0'));
  // text[end] is the first byte left out. If it continues a UTF-8 character, the cut moves back to
  // that character's start. With 2046 letters, a character of 3 bytes and room for 2048, `end`
  // goes from 2047 to 2046.
  size_t end = std::min(text.size(), size - 1);
  // Characters stay whole.
  while (end > 0 && end < text.size() && (text[end] & 0xC0) == 0x80) --end;
  std::memcpy(bytes_.data() + offset, text.data(), end);
}

// A text of exactly `size` bytes is refused too, as its ending zero needs a byte. A zero inside is
// refused because PutText would stop there.
bool OverlayPackage::PutWholeText(size_t offset, size_t size, std::string_view text) {
  if (text.size() >= size || text.find('\0') != text.npos) {
    return ORVA_FAIL(false, "[OrvaCrossMgr]a text of {} bytes does not fit into {}", text.size(),
                     size);
  }
  PutText(offset, size, text);
  return true;
}

const OverlayCommand* FindOverlayCommand(int game_command) {
  const auto* found = std::ranges::find(kCommands, game_command, &OverlayCommand::game_command);
  return found != std::end(kCommands) ? found : nullptr;
}

// FindFieldByName can't return null here: PlanOf has made the plans by then, and each command's
// game_id row has been looked up in the same message type.
OrvaGameID RequestedGame(const OverlayCommand& command, const GameMessage& envelope) {
  const Message& request = RequestIn(envelope, PlanOf(command));
  return Number(request, request.GetDescriptor()->FindFieldByName("game_id"));
}

// Expects a new package, because places that no field fills must be zero. Nothing is written when
// a needed request is missing, but a later failure leaves the package partly filled.
bool FillOverlayPackage(const OverlayCommand& command, const GameMessage& envelope,
                        OverlayPackage* package) {
  const Plan& plan = PlanOf(command);
  if (command.needs_request && !envelope.GetReflection()->HasField(envelope, plan.request)) {
    return ORVA_FAIL(false, "[OrvaCrossMgr]{}, no {} value",
                     command.command == 30004 ? "ForwardNavigateWebRequest" : command.name,
                     command.request);
  }
  package->Put(4, command.command);
  package->Put(16, kOverlayPackageSize);
  package->Put(24, platform::TickCount());
  const Message& request = RequestIn(envelope, plan);
  return std::ranges::all_of(plan.copies,
                             [&](const Copy& copy) { return CopyField(copy, request, package); }) &&
         Complete(command, envelope, package);
}

}  // namespace pelmo
