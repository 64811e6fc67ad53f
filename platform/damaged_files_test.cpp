/*
 * Checks the cleanup of temporary files against names with a dead writer, a living writer and no
 * writer at all. The files are made first, then one call cleans the folder and its subfolder.
 */
#include "platform/damaged_files.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

TEST(DamagedFiles, OnlyWhatKilledProgramsLeftHalfWrittenIsRemoved) {
  kolva::platform::TestFolder folder;
  ASSERT_TRUE(kolva::platform::create_directory(folder / "lists"));
  // This process is alive, so its file must survive.
  const std::string ours = "a.tsv.tmp." + std::to_string(::getpid()) + ".1";
  const std::string dead = ".tmp.999999999.3";  // above every process number
  for (const std::string& name :
       {"a.tsv" + dead, "lists/b" + dead, ours, std::string("c.tmp.x.1"), std::string("d.tsv")}) {
    ASSERT_TRUE(kolva::platform::write_file_atomically(folder / name, "x"));
  }
  remove_half_written_files(folder.path());
  EXPECT_FALSE(kolva::platform::file_exists(folder / ("a.tsv" + dead)));
  EXPECT_FALSE(kolva::platform::file_exists(folder / ("lists/b" + dead)));
  // "c.tmp.x.1" stays because "x" is no process number.
  for (const std::string& name : {ours, std::string("c.tmp.x.1"), std::string("d.tsv")}) {
    EXPECT_TRUE(kolva::platform::file_exists(folder / name)) << name;
  }
}

}  // namespace
}  // namespace mivora
