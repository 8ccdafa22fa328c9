// Feeds the room's readers with whatever a fuzzer comes up with (see CMakeLists.txt), and checks
// that they read what its writers write.
#include <algorithm>
#include <cstdlib>
#include <map>
#include <string>
#include <vector>

#include "codec/encoding.h"
#include "codec/json.h"
#include "codec/string_encoder.h"
#include "codec/tea_blocks.h"
#include "codec/url.h"

namespace pelmo {
namespace {

// Aborts in every build type, unlike assert, so that the fuzzer records the input as a crash.
void Expect(bool true_for_all_input) {
  if (!true_for_all_input) std::abort();
}

// The results don't matter; the calls must only get through whatever type the value has. With an
// empty name the Read functions take the value itself, while the Get functions look for a member
// named "".
void ReadMember(const Json::Value& object, const std::string& name) {
  uint64_t large = 0;
  uint32_t number = 0;
  bool flag = false;
  std::string text;
  GetJsonUInt64(object, name, false, &large);
  GetJsonUInt(object, name, false, &number);
  GetJsonBool(object, name, false, &flag);
  GetJsonString(object, name, false, &text);
  ReadJsonUInt(object, name, &number);
  ReadJsonUInt64Text(object, name, &large);
  ReadJsonString(object, name, &text);
}

void ReadEverything(const Json::Value& value) {
  ReadMember(value, "");  // the value itself
  if (value.isObject()) {
    for (const std::string& name : value.getMemberNames()) ReadMember(value, name);
  }
  // Numbers, strings and other plain values have nothing to iterate over, which ends the
  // recursion.
  for (const Json::Value& member : value) ReadEverything(member);
}

void TryJson(const std::string& text) {
  Json::Value value, again;
  if (!ParseJsonString(text, &value)) return;
  ReadEverything(value);
  // What the writer makes of a parsed value must parse again to an equal value.
  Expect(ParseJsonString(JsonValueToString(value), &again) && again == value);
}

void TryCiphers(const std::string& text) {
  std::string changed = text;
  // Arbitrary text may be refused, so only the round trip below is checked.
  DecryptString(&changed);
  changed = text;
  if (EncryptString(&changed)) Expect(DecryptString(&changed) && changed == text);

  // Cuts off the incomplete block at the end. A text shorter than a block leaves nothing, and the
  // loop below does not run.
  const std::vector<char> in(text.begin(), text.end() - text.size() % kTeaBlock);
  std::vector<char> all(in.size()), block(kTeaBlock);
  constexpr uint8_t kKey[16] = {1, 2, 3};
  EncipherTeaBlocks(in.data(), all.data(), in.size(), kKey);
  // Blocks do not depend on each other: enciphering them one by one must give the same bytes as
  // all at once.
  for (size_t at = 0; at < in.size(); at += kTeaBlock) {
    EncipherTeaBlocks(&in[at], block.data(), kTeaBlock, kKey);
    Expect(std::equal(block.begin(), block.end(), all.begin() + at));
  }
}

void TryTexts(const std::string& text) {
  std::u16string wide;
  std::string changed;
  // The bytes are not compared with `text`, because a pair spelled in six bytes comes back as the
  // usual four.
  if (TryUtf8ToWide(text, &wide)) Expect(TryWideToUtf8(wide, &changed));
  if (TryAnsiToWide(text, &wide)) TryWideToAnsi(wide, &changed);
  WideToUtf8(Utf8ToWide(text));
  Common::Base64DecodeLoose(text);
  Expect(Common::Base64Decode(Common::Base64Encode(text)) == text);

  std::map<std::string, std::string> query;
  Common::ParseUrlQuery(text, &query);
  changed = text;
  PercentDecode(&changed);
  // PercentDecode works in place, so the encoded copy is also where the result appears.
  changed = Common::UrlEncode(text);
  Expect(PercentDecode(&changed) && changed == text);
}

}  // namespace
}  // namespace pelmo

// libFuzzer calls this again and again in one process. The three parts get the same constant text
// and change only copies, so none affects the next.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string text(pelmo::ByteView(data, size).text());
  pelmo::TryJson(text);
  pelmo::TryCiphers(text);
  pelmo::TryTexts(text);
  return 0;
}
