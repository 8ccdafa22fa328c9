/*
 * Turns a device configuration into an open device. OpenDevice visits the variant with Opener,
 * which builds terminal and combined devices here and passes files, streams and rings on to their
 * own open functions. A combined device opens its elements through the same functions and later
 * hands a record to those whose filters accept it.
 */
#include "bus/log/device.h"

#include <cstdio>
#include <utility>

namespace pelmo::bus {
namespace {

class TermDevice final : public KLGDevice {
 public:
  explicit TermDevice(const KLGDevTerm& conf)
      : stream_(conf.StdType == KLG_TERM_STDOUT ? stdout : stderr) {}

  bool Write(const KLGRecord& record) override {
    // An empty record counts as lost, and nothing is flushed for it.
    if (record.size() == 0) return false;
    for (const std::string_view piece : {record.before, record.message, record.after}) {
      if (std::fwrite(piece.data(), 1, piece.size(), stream_) != piece.size()) return false;
    }
    // Flushed after each record, so that a line does not wait in the buffer of stdio.
    return std::fflush(stream_) == 0;
  }

 private:
  std::FILE* const stream_;
};

class VecDevice final : public KLGDevice {
 public:
  int32_t Open(const KLGDevVec& conf) {
    for (const KLGDevElement& element : conf.Elements) {
      const auto* const file = std::get_if<KLGDevFile>(&element.Device);
      std::unique_ptr<KLGDevice> device;
      const int32_t result = file != nullptr
                                 ? OpenFileDevice(*file, &device)
                                 : OpenNetDevice(std::get<KLGDevNet>(element.Device), &device);
      // One failure fails the whole device; the elements opened before it are closed when the
      // caller drops this object.
      if (result != kKlgOk) return result;
      elements_.emplace_back(element.FilterVec, std::move(device));
    }
    return kKlgOk;
  }

  bool Write(const KLGRecord& record) override {
    for (const auto& [filters, device] : elements_) {
      // Results are ignored, so one element that loses the record does not keep it from the
      // others, and the caller still sees true.
      if (Accepts(filters, record.event.id, record.event.cls)) device->Write(record);
    }
    return true;
  }

 private:
  std::vector<std::pair<KLGFilterVec, std::unique_ptr<KLGDevice>>> elements_;
};

struct Opener {
  std::unique_ptr<KLGDevice>* device;

  // Success without a device: the caller's pointer stays null.
  int32_t operator()(std::monostate) const { return kKlgOk; }
  int32_t operator()(const KLGDevFile& conf) const { return OpenFileDevice(conf, device); }
  int32_t operator()(const KLGDevNet& conf) const { return OpenNetDevice(conf, device); }
  int32_t operator()(const KLGDevMem& conf) const { return OpenMemDevice(conf, device); }
  int32_t operator()(const KLGDevTerm& conf) const {
    *device = std::make_unique<TermDevice>(conf);
    return kKlgOk;
  }
  int32_t operator()(const KLGDevVec& conf) const {
    auto vec = std::make_unique<VecDevice>();
    const int32_t result = vec->Open(conf);
    // Handed over only when complete, so a failed open leaves the caller's pointer as it was.
    if (result == kKlgOk) *device = std::move(vec);
    return result;
  }
};

}  // namespace

int32_t OpenDevice(const KLGDevAny& conf, std::unique_ptr<KLGDevice>* device) {
  return std::visit(Opener{device}, conf);
}

}  // namespace pelmo::bus
