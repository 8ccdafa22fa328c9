// Files as plain numbers, and views of them as shared memory. What fails answers -1, with the
// reason in the last error (platform/error.h).
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "platform/file.h"

namespace pelmo::platform {

int os_mkdir(const std::string& path);
/// Makes a folder and all the folders above it. A folder that exists already is a success.
int os_mkdir_p(const std::string& path);
/// Makes the folders in which the file `path` is to lie.
int os_mkdir_for_file(const std::string& path);

enum OsFileFlag {
  kOsRead = 0x01,
  kOsWrite = 0x02,
  kOsCreate = 0x10,     // when it is missing
  kOsTruncate = 0x20,   // when it exists
  kOsExclusive = 0x40,  // with `kOsCreate`: fails when it exists
};

/// Others may read and write the file meanwhile, but not delete it.
int os_file_open(const std::string& path, int flags);
/// Read or write once, and answer the number of bytes, which may be smaller than `length`. -1 also
/// for a length below 1.
int os_file_read(int file, void* buffer, int length);
int os_file_write(int file, const void* buffer, int length);
int os_file_close(int file);  // 0 also for a file that is not open

int os_file_delete(const std::string& path);
int os_file_exists(const std::string& path);  // 0 when it does
int os_file_stat(const std::string& path, FileInfo* status);

enum OsViewFlag { kOsViewAll = 0, kOsViewRead = 0x1000000, kOsViewWrite = 0x2000000 };
enum OsViewCommand { kOsViewClose = 0, kOsViewStatus = 2 };

/// A part of an open file as memory, shared with all who have one of it. Empty on failure, also
/// when the file is shorter. The view stays when the file is closed, and nobody deletes that
/// meanwhile.
std::span<std::byte> os_shmat(int file, uint64_t offset, size_t size, int flags);
int os_shmdt(std::span<std::byte> view);
/// `kOsViewClose` closes the file; `kOsViewStatus` gives the size that a view of all of it has, in
/// whole pages, or answers 22. Others do nothing.
int os_shmctl(int file, int command, size_t* size);

}  // namespace pelmo::platform
