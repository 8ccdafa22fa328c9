#include "bus/print/record_printer.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstring>

#include "platform/text.h"

namespace pelmo::bus {
namespace {

constexpr int kMaxDepth = 32;
constexpr uint32_t kGbk = 936;
constexpr char kBadValue[] =
    "; failed to output value of entry<{}>, {}th element of total<{}>, meta<{}>";

template <typename T>
T Read(ByteView bytes) {
  T value;
  std::memcpy(&value, bytes.data(), sizeof value);
  return value;
}

ByteView From(ByteView bytes, size_t offset) {
  return bytes.subspan(std::min(offset, bytes.size()));
}

/// 0 when the record ends before it.
int64_t ReadPlace(ByteView record, const VpkPlace& place) {
  const ByteView bytes = From(record, place.offset);
  if (bytes.size() < place.width) return 0;
  if (place.width == 1) return Read<uint8_t>(bytes);
  return place.width == 2 ? Read<uint16_t>(bytes) : Read<int32_t>(bytes);
}

std::string DateText(ByteView bytes) {
  return fmt::format("{:4}-{:02}-{:02}", Read<int16_t>(bytes), Read<uint8_t>(From(bytes, 2)),
                     Read<uint8_t>(From(bytes, 3)));
}

std::string TimeText(const std::string& hour, ByteView bytes) {
  return fmt::format("{}:{:02}:{:02}", hour, Read<uint8_t>(From(bytes, 2)),
                     Read<uint8_t>(From(bytes, 3)));
}

std::string WideText(ByteView bytes) {
  std::u16string text(bytes.size() / 2, 0);
  std::memcpy(text.data(), bytes.data(), 2 * text.size());
  return platform::EncodeCodePage(text.substr(0, text.find(u'\0')), kGbk).value_or("");
}

template <typename T>
std::string IntegerText(const VpkEntry& entry, ByteView bytes) {
  const T value = Read<T>(bytes);
  const std::string_view name =
      entry.macros == nullptr ? "" : vpk_find_macro_name(*entry.macros, value);
  if (!name.empty()) return std::string(name);
  return std::is_same_v<T, uint8_t> ? fmt::format("0x{:x}", value) : std::to_string(value);
}

class Printer {
 public:
  /// Without a stream the text is kept.
  Printer(size_t room, std::FILE* stream, const VpkOptions& options)
      : room_(room), stream_(stream), options_(options) {}

  VpkPrinted Print(const VpkMeta& meta, ByteView record, int cut_off_version) {
    version_ = cut_off_version == 0 ? meta.version : cut_off_version;
    if (version_ < meta.base_version) {
      Fail(kVpkOldVersion,
           "; invalid parameter: expect a_iCutOffVersion<{}> NOT less than baseVersion<{}> of "
           "meta<{}>",
           version_, meta.base_version, meta.name);
    } else if (PutHead(meta) && PrintFields(meta, record, 1)) {
      Put("\n", "; failed to output the end of meta<{}>", meta.name);
    }
    return std::move(printed_);
  }

 private:
  template <typename... Args>
  bool Fail(VpkResult result, fmt::format_string<const Args&...> error, const Args&... args) {
    printed_.result = result;
    printed_.error = fmt::format(error, args...);
    return false;
  }

  /// A piece that does not fit is left out whole. The other arguments say what it was.
  template <typename... Args>
  bool Put(std::string_view text, fmt::format_string<const Args&...> error, const Args&... args) {
    if (stream_ != nullptr) {
      const size_t count = std::fwrite(text.data(), 1, text.size(), stream_);
      return count == text.size() || Fail(kVpkNotWritten, error, args...);
    }
    if (text.size() > room_ - printed_.text.size()) return Fail(kVpkFull, error, args...);
    printed_.text += text;
    return true;
  }

  bool PutHead(const VpkMeta& meta) {
    return (!options_.has_names ||
            Put(fmt::format("[{} version=\"{}\"]:", meta.name, version_),
                "; failed to output: '[{} version=\"{}\"]:'", meta.name, version_)) &&
           (!options_.has_version ||
            Put(fmt::format("V{}", version_), "; failed to output: 'V{}', meta<{}>", version_,
                meta.name));
  }

  /// The beginning of a line.
  std::string Line(int depth, std::string_view name) const {
    std::string line(options_.separator);
    line.append(4 * static_cast<size_t>(depth), options_.indent);
    if (options_.has_names) line += name;
    return line;
  }

  bool PrintFields(const VpkMeta& meta, ByteView record, int depth) {
    if (depth > kMaxDepth) {
      return Fail(kVpkTooDeep,
                  "; meta<{}> is too complex, contains more than {} layers of children", meta.name,
                  kMaxDepth);
    }
    for (const VpkEntry& entry : meta.entries) {
      if (!PrintField(meta, entry, record, depth)) return false;
    }
    return true;
  }

  bool PrintField(const VpkMeta& meta, VpkEntry entry, ByteView record, int depth) {
    if (entry.version > version_ || entry.is_hidden) return true;
    const int64_t count = entry.refer.width == 0 ? entry.count : ReadPlace(record, entry.refer);
    if (count < 0 || (entry.count > 0 && count > entry.count)) {
      return Fail(kVpkBadRefer,
                  "; invalid refer value: expect refer_value<{}> in [0, array_count<{}>] about "
                  "entry<{}> of meta<{}>",
                  count, entry.count, entry.name, meta.name);
    }
    if (count == 0) return true;

    ByteView field = From(record, entry.offset);
    if (entry.unit_size == 0) entry.unit_size = field.size();
    const auto size = static_cast<size_t>(count) * entry.unit_size;
    if (entry.is_pointer && field.size() >= sizeof(void*)) {
      field = ByteView(Read<const void*>(field), size);
    }
    if (size == 0 || size > field.size()) {
      return Fail(kVpkTooShort, "; input data is not enough, entry<{}>, meta<{}>", entry.name,
                  meta.name);
    }
    field = field.first(size);
    switch (entry.type) {
      case VpkType::kStruct:
      case VpkType::kUnion:
        return PrintRecords(meta, entry, field, ReadPlace(record, entry.selector), depth);
      case VpkType::kString:
      case VpkType::kWideString:
      case VpkType::kDateTime:
        return PrintLines(meta, entry, field, depth);
      default:
        return PrintValues(meta, entry, field, count, depth);
    }
  }

  bool PrintRecords(const VpkMeta& meta, const VpkEntry& entry, ByteView field, int64_t selected,
                    int depth) {
    for (; !field.empty(); field = field.subspan(entry.unit_size)) {
      const ByteView record = field.first(entry.unit_size);
      if (!Put(Line(depth, fmt::format("[{}]", entry.name)),
               "; failed to output '[{}]' meta<{}>, unpacked_count<{}>", entry.name, meta.name,
               field.size() / entry.unit_size)) {
        return false;
      }
      if (entry.type == VpkType::kStruct) {
        if (!PrintFields(*entry.meta, record, depth + 1)) return false;
      } else if (const VpkEntry* const member = MemberFor(*entry.meta, selected)) {
        if (!PrintField(*entry.meta, *member, record, depth + 1)) return false;
      }
    }
    return true;
  }

  /// The first member also stands for what nobody else wants, if it is for more than one value.
  static const VpkEntry* MemberFor(const VpkMeta& meta, int64_t selected) {
    for (const VpkEntry& member : meta.entries) {
      if (member.min_select <= selected && selected <= member.max_select) return &member;
    }
    const VpkEntry& first = meta.entries.front();
    return first.min_select < first.max_select ? &first : nullptr;
  }

  bool PrintLines(const VpkMeta& meta, const VpkEntry& entry, ByteView field, int depth) {
    const size_t count = field.size() / entry.unit_size;
    for (size_t i = 0; i < count; ++i) {
      const ByteView bytes = field.subspan(i * entry.unit_size, entry.unit_size);
      if (!Put(Line(depth, fmt::format("{}=", entry.name)),
               "; failed to output name of entry<{}>, {}th element of total<{}>, meta<{}>",
               entry.name, i, count, meta.name)) {
        return false;
      }
      if (entry.type == VpkType::kString && bytes.text().find('\0') == std::string_view::npos) {
        return Fail(kVpkNoTerminator, kBadValue, entry.name, i, count, meta.name);
      }
      if (!Put(vpk_value_text(entry, bytes), kBadValue, entry.name, i, count, meta.name)) {
        return false;
      }
    }
    return true;
  }

  bool PrintValues(const VpkMeta& meta, const VpkEntry& entry, ByteView field, int64_t count,
                   int depth) {
    const std::string name =
        count == 1 ? fmt::format("{}=", entry.name) : fmt::format("{}[{}]=", entry.name, count);
    if (!Put(Line(depth, name), "; failed to output name of entry<{}>, meta<{}>", entry.name,
             meta.name)) {
      return false;
    }
    for (int64_t i = 0; i < count; ++i, field = field.subspan(entry.unit_size)) {
      const std::string text = vpk_value_text(entry, field.first(entry.unit_size));
      if (!Put((i == 0 ? "" : " ") + text, kBadValue, entry.name, i, count, meta.name)) {
        return false;
      }
    }
    return true;
  }

  const size_t room_;
  std::FILE* const stream_;
  const VpkOptions options_;
  int version_ = 0;
  VpkPrinted printed_;
};

}  // namespace

VpkPrinted vpk_print_record(const VpkMeta& meta, ByteView record, size_t room, int cut_off_version,
                            const VpkOptions& options) {
  return Printer(room, nullptr, options).Print(meta, record, cut_off_version);
}

VpkPrinted vpk_print_record(const VpkMeta& meta, ByteView record, std::FILE* stream,
                            int cut_off_version, const VpkOptions& options) {
  return Printer(0, stream, options).Print(meta, record, cut_off_version);
}

std::string vpk_value_text(const VpkEntry& entry, ByteView bytes) {
  switch (entry.type) {
    case VpkType::kInt8:
      return IntegerText<int8_t>(entry, bytes);
    case VpkType::kUint8:
    case VpkType::kByte:
      return IntegerText<uint8_t>(entry, bytes);
    case VpkType::kInt16:
      return IntegerText<int16_t>(entry, bytes);
    case VpkType::kUint16:
      return IntegerText<uint16_t>(entry, bytes);
    case VpkType::kInt32:
    case VpkType::kInt:
      return IntegerText<int32_t>(entry, bytes);
    case VpkType::kUint32:
    case VpkType::kUint:
      return IntegerText<uint32_t>(entry, bytes);
    case VpkType::kInt64:
      return std::to_string(Read<int64_t>(bytes));
    case VpkType::kUint64:
      return std::to_string(Read<uint64_t>(bytes));
    case VpkType::kDate:
      return DateText(bytes);
    case VpkType::kTime:
      return TimeText(fmt::format("{:3}", Read<int16_t>(bytes)), bytes);
    case VpkType::kDateTime:
      return DateText(bytes) + " " +
             TimeText(fmt::format("{:02}", Read<int16_t>(From(bytes, 4))), From(bytes, 4));
    case VpkType::kFloat:
      return fmt::format("{:f}", Read<float>(bytes));
    case VpkType::kDouble:
      return fmt::format("{:f}", Read<double>(bytes));
    case VpkType::kIp:
      return fmt::format("{}.{}.{}.{}", Read<uint8_t>(bytes), Read<uint8_t>(From(bytes, 1)),
                         Read<uint8_t>(From(bytes, 2)), Read<uint8_t>(From(bytes, 3)));
    case VpkType::kWideChar:
    case VpkType::kWideString:
      return WideText(bytes);
    case VpkType::kString:
      return std::string(bytes.text().substr(0, bytes.text().find('\0')));
    case VpkType::kUnion:
    case VpkType::kStruct:
      break;
  }
  return {};
}

const VpkMeta* vpk_get_meta_by_name(const VpkLibrary& library, std::string_view name) {
  const auto found = std::ranges::find(library.metas, name, &VpkMeta::name);
  return found == library.metas.end() ? nullptr : *found;
}

std::string_view vpk_find_macro_name(const VpkMacroGroup& group, int64_t value) {
  for (const VpkMacro& macro : group.macros) {
    if (macro.value != value) continue;
    const bool has_prefix = macro.name.size() > group.name.size() + 1 &&
                            platform::SameName(macro.name.substr(0, group.name.size()), group.name);
    return has_prefix ? macro.name.substr(group.name.size() + 1) : macro.name;
  }
  return {};
}

}  // namespace pelmo::bus
