// Small services for a game: time, pictures, texts of results, the word filter, the player's
// country. `DirtyWordsFilter` and `GetCountryCodeOfCurrentLoggedInIP` may wait for the platform's
// servers: don't call them on the thread that draws.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/event.h"
#include "orva/export.h"
#include "orva/result.h"

namespace pelmo {

/// The pixels are rows of 8-bit red, green, blue and alpha.
struct OrvaGetImageDataResult : OrvaEvent<kOrvaGetImageDataResult> {
  OrvaArray<unsigned char> pixels;
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::uint32_t row_bytes = 0;
  std::uint32_t bit_depth = 0;
  std::uint32_t format = 0;  // 1: RGBA
};

struct OrvaDirtyWordsResult {
  OrvaBaseString replace_string;  // the text to show
  std::uint32_t dirty_type = 0;   // 0 clean, 1 not to be shown at all, 2 words were replaced
};

/// Space in a crash report, which a game's crash callback can fill.
class OrvaCrashBuffer {
 public:
  // Games call these operations by position: a new one comes last.

  virtual unsigned char* GetData() = 0;
  virtual std::uint32_t GetCapacity() = 0;
  virtual std::uint32_t GetLength() = 0;
  /// Both copy as many bytes as fit, and answer how many.
  virtual std::uint32_t WriteAt(const void* source, std::uint32_t size, std::uint32_t offset) = 0;
  virtual std::uint32_t Append(const void* source, std::uint32_t size) = 0;
  virtual ~OrvaCrashBuffer() = default;
};

using OrvaCrashCallback = void (*)(OrvaCrashBuffer* comment, OrvaCrashBuffer* detail);
/// Called on the thread that has made the wrong call.
using OrvaWarningCallback = void (*)(std::uint32_t level, const char* message);

class IOrvaUtils {
 public:
  // Games call these operations by position: a new one comes last.

  /// Seconds since `OrvaInitialize`.
  virtual std::uint32_t GetTimeCountSinceGameLaunch() = 0;
  /// Seconds since the machine started.
  virtual std::uint32_t GetTimeCountSinceComputerLaunch() = 0;
  /// Seconds since 1970; the machine's own time until the server's is known.
  virtual std::uint32_t GetTimeFromServer() = 0;

  /// Loads a picture from a file or a web address, and scales it; a width or height of 0 keeps the
  /// picture's own. Answered by an `OrvaGetImageDataResult`.
  virtual OrvaResult AsyncGetImageData(const OrvaBaseString& image_path,
                                       std::uint32_t scale_to_width, std::uint32_t scale_to_height,
                                       const OrvaBaseString& user_data) = 0;

  /// The same as `ResultText` in "orva/result.h".
  virtual void GetResultText(OrvaResult result, OrvaBaseString* text) = 0;

  /// Finds the platform's words in a text of up to 16,383 bytes. The servers are asked, unless the
  /// word database has been fetched (`AsyncSetupDirtyWordsFilter` in "orva/platform_utils.h"). When
  /// they can't be reached, or while nobody is signed in, the text counts as clean, unless the
  /// platform has chosen otherwise.
  virtual OrvaResult DirtyWordsFilter(const OrvaBaseString& text, bool replace_sensitive,
                                      OrvaDirtyWordsResult* result) = 0;

  /// Always 1.
  virtual std::uint32_t GetFixedValue() = 0;

  /// Type 1: the command line with which the platform has started this game; empty until the
  /// platform's client has sent it. Type 2: prepares a dedicated server, which the game must then
  /// start with these parameters within five minutes.
  virtual OrvaResult GetLaunchAppParameters(std::uint32_t app_type, OrvaBaseString* parameters) = 0;

  /// The platform's language, such as "zh_CN", which is also the answer until the platform's client
  /// has sent another one.
  virtual OrvaResult GetPlatformLanguageCode(OrvaBaseString* language_code) = 0;

  /// Always refused at present: it takes a crash reporter, and the library has none.
  virtual OrvaResult RegisterCrashCallback(OrvaCrashCallback callback) = 0;
  virtual OrvaResult ClearCrashCallback() = 0;
  /// The callback is called for wrong calls of `GetPlatformLanguageCode`, and for no others at
  /// present; only in a game that was started with "--orva_dev_mode" or "--orva_debug_mode". The
  /// log names the wrong calls of most operations.
  virtual OrvaResult SetWarningMessageCallback(OrvaWarningCallback callback) = 0;

  /// The player's country, such as "SE". The first call waits for the servers.
  virtual OrvaResult GetCountryCodeOfCurrentLoggedInIP(OrvaBaseString* country_code) = 0;

  virtual ~IOrvaUtils() = default;
};

class OrvaUtils : public IOrvaUtils {
 public:
  ORVA_API static OrvaUtils& Instance();
};

}  // namespace pelmo
