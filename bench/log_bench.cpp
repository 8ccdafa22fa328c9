// The log beside the parts that it needs in any case: a line for the memory log beside the same fmt
// call alone, and the writer of the log file beside zlib with the same flushes.
#include <fmt/format.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/log_file.h"
#include "compare.h"

namespace {

using namespace pelmo;

constexpr int kLines = 200'000;

volatile size_t formatted = 0;  // keeps the yardstick from being optimised away

// A macro, because the arguments are pasted into both loops and worked out anew in each turn. That
// lets a caller pass i, which exists only inside these loops, and hands the format text to both
// sides as a literal.
#define COMPARE_CALL(name, ...)                                                       \
  Compare(                                                                            \
      name, Unit::kNanosecondsEach, kLines,                                           \
      [&] {                                                                           \
        for (int i = 0; i < kLines; ++i) ORVA_LOG(kTrace, __VA_ARGS__);               \
      },                                                                              \
      [&] {                                                                           \
        for (int i = 0; i < kLines; ++i) formatted = fmt::format(__VA_ARGS__).size(); \
      })

void CompareCalls() {
  const std::string user_data = "user data of the call";
  const uint64_t game_id = 2000123;
  COMPARE_CALL("call, 1 argument", "[CallbackMgr]AddCallback, event_id = [{}]", i);
  COMPARE_CALL("call, 3 arguments",
               "[OrvaStore]AsyncQueryPrice, game_id = [{}], product_id = [{}], user_data = [{}]",
               game_id, i, user_data);
  COMPARE_CALL("call, 5 arguments",
               "[HttpTunnel]RequestHttp, Request [{}] succeed, curl_result = [{}],  rsp_code = "
               "[{}], effective_url = [{}], ip = [{}]",
               "StorageServer.DirCreate", 0, 200, "http://127.0.0.1/rpc/orva.StorageServer",
               "127.0.0.1");
}

/// Pieces of so many lines, as the writer finds them in its queue.
std::vector<std::string> Pieces(int lines_each) {
  // lines_each has to divide kLines: 100 gives 2,000 pieces with indexes 0 to 1,999. With a
  // remainder, the last lines would get an index past the end of the vector.
  std::vector<std::string> pieces(kLines / lines_each);
  for (int i = 0; i < kLines; ++i) {
    pieces[i / lines_each] += fmt::format(
        "\n[2020-06-08_14-03-27.{:06}][1234][TRACE][store.cpp(77)]\t[OrvaStore]AsyncQueryPrice, "
        "game_id = [2000123], product_id = [{}], user_data = [data of {}]",
        i * 7 % 1'000'000, i, i % 977);
  }
  return pieces;
}

void CompareWriter(const char* name, const std::filesystem::path& folder, int lines_each) {
  // Built before the clock starts, and the same for both sides, so that formatting isn't counted
  // as writing.
  const std::vector<std::string> pieces = Pieces(lines_each);
  const auto library = [&] {
    // Opening and closing the file belong to the measured time, as they do on the zlib side.
    TextFileSink sink(folder.string(), "writer", true, kDefaultLogServiceKeys);
    for (const std::string& piece : pieces) sink.Write(piece);
    sink.Close();
  };
  const auto bare_zlib = [&] {
    std::ofstream file(folder / "zlib", std::ios::binary);
    // deflate is called once for each piece, so all of its output has to fit in here. Even 100
    // lines are only about 16 KB before compression, far less than this 1 MiB.
    std::string out(1 << 20, '\0');
    z_stream stream{};
    deflateInit(&stream, Z_DEFAULT_COMPRESSION);
    for (const std::string& piece : pieces) {
      // zlib declares its input without const but only reads it, so the pieces stay as they are
      // for the next run.
      stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(piece.data()));
      stream.avail_in = static_cast<uInt>(piece.size());
      stream.next_out = reinterpret_cast<Bytef*>(out.data());
      stream.avail_out = static_cast<uInt>(out.size());
      // A sync flush puts out all that has been taken in so far and ends on a whole byte. It costs
      // some compression, the more so the smaller the pieces are, which is why the two cases
      // differ.
      deflate(&stream, Z_SYNC_FLUSH);
      // avail_out is the room that is left, so the difference is what this piece has produced. The
      // flush hands it to the system before the next piece.
      file.write(out.data(), static_cast<std::streamsize>(out.size() - stream.avail_out)).flush();
    }
    deflateEnd(&stream);
  };
  Compare(name, Unit::kNanosecondsEach, kLines, library, bare_zlib);
}

}  // namespace

int main() {
  const auto folder = std::filesystem::temp_directory_path() / "orva_log_bench";
  logger::Instance().Init({.name = "bench", .folder = folder.string()});
  PrintHead("memory log", "fmt alone");
  CompareCalls();
  PrintHead("log file, each line", "zlib");
  CompareWriter("line by line", folder, 1);
  CompareWriter("bursts of 100 lines", folder, 100);
  // The log has its files in this folder, so it stops before the folder is removed.
  logger::Instance().Stop();
  std::filesystem::remove_all(folder);
}
