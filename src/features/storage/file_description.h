// The description of a player's saves: a record for each save tells when it was written and whether
// the cloud has it. It is stored as JSON in "files_description.json", and uploaded with the saves.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace pelmo {

/// One piece of a file that is stored in pieces.
struct StorageFileBlock {
  uint64_t StartPos = 0;
  uint64_t EndPos = 0;
  std::string Filename;
  uint32_t Index = 0;
  bool Modify = false;

  bool operator==(const StorageFileBlock&) const = default;
};

/// The record of a save. Texts that stand for numbers are decimal, those for flags "0" or "1".
struct StorageFileDescription {
  bool is_removed() const { return !Remove.empty() && Remove != "0"; }
  /// Whether uploads include the save.
  bool is_shared() const { return NoUpload != "1" && !is_removed(); }
  /// Whether this is a closed stream file that still has its temporary name in the store. That name
  /// is in its only block.
  bool waits_for_name() const { return IsStreamFile && !FileBlocks.empty(); }
  /// Whether such a stream file has not been part of an upload yet: so the player's other machines
  /// don't know of it, and can't rename it.
  bool is_unknown_elsewhere() const { return waits_for_name() && FileBlocks.front().Modify; }

  std::string Size = "0";
  std::string Version = "0";  // only written to the INI description
  std::string Modify;         // "0" while the cloud has the file as it is
  std::string Md5;            // only in the INI description
  std::string Remove = "0";
  std::string NoUpload = "0";
  std::string Filename;  // from the folder "files", with "\" between names
  std::string Timestamp;
  bool IsStreamFile = false;
  std::vector<StorageFileBlock> FileBlocks;

  bool operator==(const StorageFileDescription&) const = default;
};

/// Orders names by their UTF-16 code units, as all machines of a player do.
struct WideOrder {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const;
};

/// By file name.
using Descriptions = std::map<std::string, StorageFileDescription, WideOrder>;

std::string DescriptionsToText(const Descriptions& descriptions);
/// Returns false and changes nothing when the text is no description. Of a damaged record, the
/// members that can be read are used; a record without a name gets an empty one.
bool ParseDescriptions(std::string_view text, Descriptions* descriptions);

}  // namespace pelmo
