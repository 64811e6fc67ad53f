/*
 * Tests the picture checks on bytes in memory, then SkinImages on files in a test folder, and then
 * the decoding of the entries that find() returned. The fixture writes the files, and its
 * problem() asks a new SkinImages each time, so no kept answer reaches the next question. The last
 * test replays enter and leave calls of the loading marker and reads the marker after each step.
 */
#include "engine/skins/skin_images.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "engine/skins/skin_decode.h"
#include "engine/skins/skin_image_check.h"
#include "engine/skins/skin_marker.h"
#include "engine/skins/test_pictures.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

namespace fs = std::filesystem;

SkinImageCheck check(const std::string& file, bool jpeg = false) {
  return check_skin_image(reinterpret_cast<const uint8_t*>(file.data()), file.size(), jpeg);
}

TEST(SkinImageCheckTest, WantsExactlyThePixelsOfThePicture) {
  const auto sized = [](size_t raw, bool interlaced) {
    return png_of(5, 5, std::string(raw, '\0'), interlaced);
  };
  // At 4 bytes a pixel, 5 rows of 1 + 20 bytes make 105. Interlacing spreads the same 100 pixel
  // bytes over 11 rows in seven passes, each row with its filter byte, hence 111.
  EXPECT_TRUE(check(sized(105, false)).ok);
  EXPECT_TRUE(check(sized(111, true)).ok);
  EXPECT_THAT(check(sized(104, false)).en, testing::HasSubstr("incomplete"));
  EXPECT_THAT(check(sized(110, true)).en, testing::HasSubstr("incomplete"));
  EXPECT_THAT(check(sized(106, false)).en, testing::HasSubstr("more pixel data"));

  // With a sum of the chunk that is right, only the pixels' own sum tells.
  std::string file = sized(105, false);
  const size_t pixels = file.find("IDAT") + 4;
  // Between the IDAT data and the type IEND lie the checksum of the one chunk and the length of
  // the other, 4 bytes each.
  const size_t end = file.find("IEND") - 8;
  std::string packed = file.substr(pixels, end - pixels);
  packed.back() ^= 1;
  const std::string wrong =
      file.substr(0, pixels - 8) + png_chunk("IDAT", packed) + png_chunk("IEND", "");
  EXPECT_THAT(check(wrong).en, testing::HasSubstr("does not inflate"));
  // The same byte is changed, now without a new sum for the chunk, so the check stops at the chunk
  // before anything is inflated.
  file[end - 1] ^= 1;
  EXPECT_THAT(check(file).en, testing::HasSubstr("a wrong checksum"));
}

TEST(SkinImageCheckTest, RefusesWhatWasCut) {
  const std::string png = plain_png(9, 9, "1234");
  // Cuts at each length, so they fall into the signature, chunk heads, data and checksums alike.
  // Losing just the last byte must fail too, as IEND needs its full 12 bytes.
  for (size_t size = 0; size < png.size(); size++) EXPECT_FALSE(check(png.substr(0, size)).ok);
  const std::string jpeg = colorful_jpeg(9, 9);
  EXPECT_TRUE(check(jpeg, true).ok);
  for (size_t size = 0; size < jpeg.size(); size++) {
    EXPECT_FALSE(check(jpeg.substr(0, size), true).ok);
  }
}

struct SkinImagesTest : testing::Test {
  void write(const std::string& name, const std::string& bytes) {
    fs::create_directories(fs::path(folder / name).parent_path());
    std::ofstream(folder / name) << bytes;
  }
  std::string problem(const std::string& src) {
    // The text is copied out before the temporary SkinImages and its entry are gone. It is empty
    // for a picture that passes.
    return SkinImages(folder.path(), true).find(src).en;
  }

  kolva::platform::TestFolder folder;
};

TEST_F(SkinImagesTest, StayInsideTheFolderAndItsLimits) {
  const std::string png = plain_png(3, 2, "1234");
  write("in/a.png", png);
  write("b_2x@.PNG", png);
  EXPECT_EQ(problem("in/a.png"), "");
  EXPECT_EQ(problem("b_2x@.PNG"), "");

  // Refused by their text alone, before the disk is touched. The system would open "in//a.png" as
  // the picture written above, so only the rule against empty names stops it.
  for (const char* path : {"../x.png", "/in/a.png", "in//a.png", "in/", "in./a.png", "con.png",
                           "in/墨.png", "a.gif", "a", ""}) {
    EXPECT_THAT(problem(path), testing::HasSubstr("must be relative")) << path;
  }
  // Both links lead to a sound picture inside the folder, so the refusal can only come from the
  // link itself: once as a folder on the way, once as the last name.
  fs::create_directory_symlink("in", folder / "link");
  fs::create_symlink("in/a.png", folder / "link.png");
  EXPECT_THAT(problem("link/a.png"), testing::HasSubstr("links"));
  EXPECT_THAT(problem("link.png"), testing::HasSubstr("links"));
  ::mkfifo((folder / "pipe.png").c_str(), 0600);
  // Nobody writes to this pipe, so an open that waited would hang the test here.
  EXPECT_EQ(problem("pipe.png"), "the image file cannot be read");
  EXPECT_EQ(problem("none.png"), "the image file does not exist");

  // One byte over the limit, and with a sound picture in front, so that nothing but the size can
  // be the reason.
  write("big.png", png + std::string(4 * 1024 * 1024 + 1 - png.size(), '\0'));
  EXPECT_EQ(problem("big.png"), "the image is larger than 4 MB");
  write("wide.png", plain_png(2049, 1, "1234"));
  EXPECT_EQ(problem("wide.png"), "the image is larger than 2048x2048");
  // 50 bytes are more than the 33 that the header reader wants, so the signature decides and not a
  // short read.
  write("text.png", std::string(50, 'x'));
  EXPECT_EQ(problem("text.png"), "only PNG and JPEG images are supported");
}

// An EXIF block of one entry, the orientation, in front of everything else.
std::string turned(const std::string& jpeg, char orientation) {
  // The literal contains zeros, so its length of 25 is given. It ends with the high byte of the
  // value, which `orientation` completes; the 6 zeros are the rest of the value field and the
  // offset of the next directory.
  const std::string block =
      std::string("Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0", 25) + orientation +
      std::string(6, '\0');
  // The length counts itself: 32 + 2 = 34. Its high byte is fixed at 0, so the block could grow to
  // 253 bytes at most.
  const std::string length{0, static_cast<char>(block.size() + 2)};
  return jpeg.substr(0, 2) + "\xFF\xE1" + length + block + jpeg.substr(2);
}

TEST_F(SkinImagesTest, KnowHowAPhotoIsHeld) {
  write("photo.jpg", turned(colorful_jpeg(30, 20), 6));
  // Without the check of contents, so the orientation and the turned sides have to come from the
  // header alone.
  SkinImages images(folder.path(), false);
  const SkinImages::Entry& photo = images.find("photo.jpg");
  ASSERT_TRUE(photo.ok) << photo.en;
  EXPECT_EQ(photo.image.orientation, 6);
  EXPECT_EQ(photo.image.width, 20);
  EXPECT_EQ(photo.image.height, 30);
  EXPECT_TRUE(decode_skin_image(photo.image));
}

TEST_F(SkinImagesTest, AreDecodedWholeAndAsTheyWereChecked) {
  const std::string jpeg = colorful_jpeg(64, 64);
  write("whole.jpg", jpeg);
  // Sound in its structure, with half of its pixels.
  write("cut.jpg", jpeg.substr(0, jpeg.size() / 2) + "\x01\xFF\xD9");
  write("a.png", plain_png(3, 2, "1234"));
  SkinImages images(folder.path(), true);
  SkinPackage package;
  package.horizontal.background_image = {images.find("whole.jpg").image};
  package.vertical.highlight_image = {images.find("a.png").image};
  EXPECT_THAT(undecodable_skin_images(package), testing::IsEmpty());

  // Passes because the structure check does not decode a scan. This also adds the picture to
  // `images`, so the signature taken below covers all three files.
  ASSERT_TRUE(images.find("cut.jpg").ok);
  package.horizontal.decorations = {{.image = images.find("cut.jpg").image}};
  package.vertical.decorations = package.horizontal.decorations;
  package.image_signature = images.signature("ink");
  std::string failed;
  const std::string marker = folder / "marker";
  EXPECT_FALSE(prepare_skin_images(package, marker, &failed));
  EXPECT_EQ(failed, "cut.jpg");
  // A picture that fails without a crash must not leave the marker behind.
  EXPECT_FALSE(fs::exists(marker));

  // Only the time changes, not the bytes. A whole hour differs even where file times are coarse.
  fs::last_write_time(folder / "a.png", fs::file_time_type::clock::now() + std::chrono::hours(1));
  EXPECT_FALSE(decode_skin_image(package.vertical.highlight_image->image));
  SkinImages again(folder.path(), true);
  // The same three names as before, so only the new time of a.png can make the signatures differ.
  for (const char* name : {"whole.jpg", "cut.jpg", "a.png"}) again.find(name);
  EXPECT_NE(again.signature("ink"), package.image_signature);
}

TEST(SkinMarkerTest, NamesWhatIsInUseAndKeepsWhatCrashed) {
  const kolva::platform::TestFolder folder;
  const std::string path = folder / "skin_loading";
  const auto stands = [&] { return read_skin_loading_marker(path); };
  const struct {
    const char* crashed;
    const char* steps;  // a capital enters, a small letter leaves
    // What the marker holds after each step, "-" for nothing. "ABab" gives "ABB-": B replaces A,
    // stays when A leaves, and goes with its own leaving. With P left by a crash, "Aa" gives "AP",
    // as P returns after A; "Pp" gives "P-", as P has now been entered and left. In "Aba" the b
    // leaves without having entered and changes nothing.
    const char* markers;
  } cases[] = {
      {"", "ABab", "ABB-"}, {"", "AAaa", "AAA-"},      {"", "Aba", "AA-"},    {"P", "Aa", "AP"},
      {"P", "Pp", "P-"},    {"P", "ABPapb", "ABPPB-"}, {"P", "PBpb", "PBB-"}, {"P", "ABba", "ABAP"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.steps);
    // A case such as "Aa" after a crash ends with P still in the file, which must not reach the
    // next case.
    remove_skin_loading_marker(path);
    if (*c.crashed) std::ofstream(path) << c.crashed;
    std::string markers;
    for (const char* step = c.steps; *step; step++) {
      const bool enters = *step <= 'Z';
      const std::string signature(1, static_cast<char>(enters ? *step : *step - 'a' + 'A'));
      enters ? enter_skin_marker(path, signature) : leave_skin_marker(path, signature);
      markers += stands().empty() ? "-" : stands();
    }
    EXPECT_EQ(markers, c.markers);
  }
}

}  // namespace
}  // namespace mivora
