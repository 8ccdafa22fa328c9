/*
 * Checks the text that vpk_print_record makes of packed bytes, first one field at a time through
 * Print, then whole records with options, into a stream and into too little room. The records are
 * written out byte by byte, numbers with the low byte first.
 */
#include "bus/print/record_printer.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

namespace pelmo::bus {
namespace {

// Wraps the entry in a record of its own and cuts off the heading, whose 16 characters end with
// the colon. A failure comes back as its code in hex.
std::string Print(const VpkEntry& entry, std::string_view record, int version = 0) {
  const VpkMeta meta{"M", 1, 2, std::span(&entry, 1)};
  const VpkPrinted printed = vpk_print_record(meta, record, 200, version);
  EXPECT_EQ(printed.result == kVpkOk, printed.error.empty());
  return printed.result == kVpkOk ? printed.text.substr(16)
                                  : fmt::format("{:x}", static_cast<uint32_t>(printed.result));
}

TEST(RecordPrinter, PrintsEveryType) {
  using namespace std::string_view_literals;
  // Alone, the hour is padded to three places, after a date to two. The last text is split because
  // the A would otherwise belong to the hex escape before it.
  const std::tuple<VpkType, std::string_view, std::string> cases[] = {
      {VpkType::kInt8, "\xff"sv, "-1"},
      {VpkType::kUint8, "\x0a"sv, "0xa"},
      {VpkType::kInt16, "\xfe\xff"sv, "-2"},
      {VpkType::kUint32, "\xff\xff\xff\xff"sv, "4294967295"},
      {VpkType::kInt64, "\x01\0\0\0\0\0\0\x80"sv, "-9223372036854775807"},
      {VpkType::kDate, "\xe4\x07\x06\x08"sv, "2020-06-08"},
      {VpkType::kTime, "\x07\0\x05\x03"sv, "  7:05:03"},
      {VpkType::kDateTime, "\xe4\x07\x06\x08\x07\0\x05\x03"sv, "2020-06-08 07:05:03"},
      {VpkType::kDouble, "\0\0\0\0\0\0\xf8\x3f"sv, "1.500000"},
      {VpkType::kIp, "\x0a\0\0\x01"sv, "10.0.0.1"},
      {VpkType::kString, "text\0??"sv, "text"},
      {VpkType::kWideString, "\x2d\x4e\x41\0\0\0"sv,
       "\xd6\xd0"
       "A"}};
  for (const auto& [type, record, text] : cases) {
    const VpkEntry entry{"F", 1, type, 0, record.size()};
    EXPECT_EQ(Print(entry, record), "\n    F=" + text + "\n");
    // One byte less than unit_size is refused for each type, text included.
    EXPECT_EQ(Print(entry, record.substr(1)), "82010407");
  }
}

TEST(RecordPrinter, PrintsWhatIsThere) {
  using namespace std::string_view_literals;
  // A count byte, then up to three numbers of two bytes from offset 1. Once refer names that byte,
  // 2 prints two of them, 0 omits the field, and 4 exceeds the room for three.
  VpkEntry entry{"V", 2, VpkType::kUint16, 1, 2, 3};
  const auto record = [](char count) { return count + std::string("\1\0\2\0\3\0", 6); };
  EXPECT_EQ(Print(entry, record(3)), "\n    V[3]=1 2 3\n");
  EXPECT_EQ(Print(entry, record(3), 1), "\n") << "the field is newer";
  EXPECT_EQ(Print(entry, record(3), -1), "82010401");
  entry.refer = {0, 1};
  EXPECT_EQ(Print(entry, record(2)), "\n    V[2]=1 2\n");
  EXPECT_EQ(Print(entry, record(0)), "\n");
  EXPECT_EQ(Print(entry, record(4)), "82010403");
  // The first text has no terminating zero within its four bytes; the second begins where the
  // record ends.
  EXPECT_EQ(Print({"S", 1, VpkType::kString, 0, 4}, "full"), "82010406");
  EXPECT_EQ(Print({"S", 1, VpkType::kString, 4, 0}, "full"), "82010407");

  // The bytes 2c 01 make 300. Its name loses the group's name and an underscore; OTHER does not
  // begin with them and stays whole.
  const VpkMacro macros[] = {{"KLG_PRIORITY_ERROR", 300}, {"OTHER", 1}};
  const VpkMacroGroup group{"KLG_PRIORITY", macros};
  const VpkEntry named{.name = "P",
                       .version = 1,
                       .type = VpkType::kUint16,
                       .offset = 0,
                       .unit_size = 2,
                       .count = 2,
                       .macros = &group};
  EXPECT_EQ(Print(named, "\x2c\x01\x01\x00"sv), "\n    P[2]=ERROR OTHER\n");
}

TEST(RecordPrinter, ChoosesTheMemberOfAUnion) {
  const VpkEntry members[] = {{.name = "Any",
                               .version = 1,
                               .type = VpkType::kInt8,
                               .offset = 0,
                               .unit_size = 1,
                               .min_select = 5,
                               .max_select = 9},
                              {.name = "One",
                               .version = 1,
                               .type = VpkType::kUint8,
                               .offset = 0,
                               .unit_size = 1,
                               .min_select = 1,
                               .max_select = 1}};
  const VpkMeta choice{"C", 1, 1, members};
  // The selector is the byte at offset 0. 1 picks One by its range, although Any is listed first;
  // 2 lies in neither range and is expected to show Any.
  const VpkEntry entry{.name = "U",
                       .version = 1,
                       .type = VpkType::kUnion,
                       .offset = 1,
                       .unit_size = 1,
                       .meta = &choice,
                       .selector = {0, 1}};
  EXPECT_EQ(Print(entry, "\x01\x07"), "\n    [U]\n        One=0x7\n");
  EXPECT_EQ(Print(entry, "\x02\x07"), "\n    [U]\n        Any=7\n");
}

TEST(RecordPrinter, LooksAsItIsAskedTo) {
  const VpkEntry inner[] = {{"A", 1, VpkType::kInt8, 0, 1}, {"B", 1, VpkType::kString, 1, 0}};
  const VpkMeta part{"P", 1, 1, inner};
  const VpkEntry entry{.name = "S",
                       .version = 1,
                       .type = VpkType::kStruct,
                       .offset = 0,
                       .unit_size = 4,
                       .meta = &part};
  const VpkMeta meta{"M", 1, 2, std::span(&entry, 1)};
  // Each level indents by four characters. Without names the heading goes but its separator stays,
  // and the text ends with a line break whatever the separator is.
  const std::pair<VpkOptions, std::string> cases[] = {
      {{}, "[M version=\"2\"]:\n    [S]\n        A=7\n        B=x\n"},
      {{.separator = "|", .indent = '-', .has_version = true},
       "[M version=\"2\"]:V2|----[S]|--------A=7|--------B=x\n"},
      {{.separator = ";", .indent = '.', .has_names = false}, ";....;........7;........x\n"}};
  // Without the length the view would end at the first zero; the fourth byte is the literal's own
  // terminator.
  const std::string_view record("\7x\0", 4);
  for (const auto& [options, text] : cases) {
    EXPECT_EQ(vpk_print_record(meta, record, 200, 0, options).text, text);
    char written[200] = {};
    std::FILE* const stream = fmemopen(written, sizeof written, "w");
    EXPECT_EQ(vpk_print_record(meta, record, stream, 0, options).result, kVpkOk);
    std::fclose(stream);
    EXPECT_EQ(written, text);
  }
  std::FILE* const full = std::fopen("/dev/full", "w");
  // Unbuffered, a write reaches the device at once and fails there; in a buffer this short text
  // could wait until fclose.
  std::setbuf(full, nullptr);
  EXPECT_EQ(vpk_print_record(meta, record, full).result, kVpkNotWritten);
  std::fclose(full);
}

TEST(RecordPrinter, StopsWhereTheTextIsFull) {
  const VpkEntry entry{"F", 1, VpkType::kInt8, 0, 1};
  const VpkMeta meta{"M", 1, 2, std::span(&entry, 1)};
  // The whole text takes 25 characters: 16, then 8 for the field's line, then a line break. A
  // piece that does not fit is left out whole: 16 + 7 is more than 20, so 16 remain.
  const std::tuple<size_t, size_t, std::string> cases[] = {
      {10, 0, "; failed to output: '[M version=\"2\"]:'"},
      {20, 16, "; failed to output name of entry<F>, meta<M>"},
      {24, 24, "; failed to output the end of meta<M>"},
      {25, 25, ""}};
  for (const auto& [room, size, error] : cases) {
    const VpkPrinted printed = vpk_print_record(meta, "\1", room);
    EXPECT_EQ(printed.result, error.empty() ? kVpkOk : kVpkFull);
    EXPECT_EQ(printed.text.size(), size);
    EXPECT_EQ(printed.error, error);
  }
}

}  // namespace
}  // namespace pelmo::bus
