#include "platform/volumes.h"

#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>

namespace kolva::platform {
namespace {

// <linux/magic.h> lacks some of them.
constexpr std::array<uint32_t, 8> kNetworkFileSystems = {
    NFS_SUPER_MAGIC, SMB_SUPER_MAGIC, CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC,
    AFS_SUPER_MAGIC, V9FS_MAGIC,      CEPH_SUPER_MAGIC, CODA_SUPER_MAGIC};

// A partition has no flag of its own; the disk above it has.
bool on_removable_disk(dev_t device) {
  std::error_code error;
  const std::string number = std::to_string(major(device)) + ":" + std::to_string(minor(device));
  const std::filesystem::path disk = std::filesystem::canonical("/sys/dev/block/" + number, error);
  if (error) return false;
  if (disk.string().find("/usb") != std::string::npos) return true;
  for (const auto& folder : {disk, disk.parent_path()}) {
    if (std::ifstream(folder / "removable").get() == '1') return true;
  }
  return false;
}

}  // namespace

VolumeKind volume_kind(const std::string& folder) {
  struct statfs volume;
  if (::statfs(folder.c_str(), &volume) == 0 &&
      std::find(kNetworkFileSystems.begin(), kNetworkFileSystems.end(),
                static_cast<uint32_t>(volume.f_type)) != kNetworkFileSystems.end()) {
    return VolumeKind::network;
  }
  struct stat status;
  return ::stat(folder.c_str(), &status) == 0 && on_removable_disk(status.st_dev)
             ? VolumeKind::removable
             : VolumeKind::local;
}

uint64_t free_bytes(const std::string& folder) {
  struct statvfs volume;
  if (::statvfs(folder.c_str(), &volume) != 0) return 0;
  return uint64_t{volume.f_bavail} * volume.f_frsize;
}

}  // namespace kolva::platform
