// A small JSON document in a file of its own, for what a component remembers between runs.
//
// Other processes may use the same file: the next call sees what they have changed, and a reader
// finds either the old document or the new one, never half of it.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "orva/id.h"

namespace pelmo {

class OrvaSettings {
 public:
  enum Code : uint32_t {
    kDone = 0,
    kKeyNotFound = 2,  // reading
    kNotPrepared = 2,  // writing: the file cannot be read, or the key leads through a value
    kLoadFailed = 3,   // reading
    kWriteFailed = 4,
    kNoPath = 5,  // the user's folder is not known
    kNoFile = 6,  // reading
    kDeleteFailed = 7,
  };

  /// A player of 0 stands for everybody who plays the game.
  OrvaSettings(OrvaID player, OrvaGameID game, std::string_view name);

  /// Keys are member names with "/" between them; the empty key is the whole document.
  Code Get(std::string_view key, Json::Value* value);
  Code Set(std::string_view key, const Json::Value& value);
  /// Deletes the file. The next `Set` writes the last known document again.
  Code Remove();

  /// "USER FOLDER\app_settings\GAME\PLAYER\NAME", or "...\GAME_only\NAME" without a player. Empty
  /// while the user's folder is not known.
  static std::string BuildFilePath(OrvaID player, OrvaGameID game, std::string_view name);

 private:
  bool HasChanged(int64_t write_time) const { return write_time != loaded_write_time_; }
  bool Load(int64_t write_time);
  Code Save();

  const std::string path_;
  std::mutex lock_;
  Json::Value document_;
  int64_t loaded_write_time_ = 0;  // 0: to be loaded in any case
};

}  // namespace pelmo
