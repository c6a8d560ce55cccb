/*
 * Decodes JPEG files of one or three channels with libjpeg, holding a single row at a time. The
 * library gets its bytes through callbacks that end in readMore and skip, which work on mContent
 * from mPlace. Its errors jump back into call, which throws Damaged instead, so library work that
 * can fail has to run inside call. readHeader sets up the callbacks before start reads the file's
 * header.
 */
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
// clang-format off
#include <jpeglib.h>  // wants the types of those above
// clang-format on

#include "images/src/Decoder.h"

namespace Images {
namespace {

// Grey and coloured pictures; those for printers are the image library's, and so are damaged ones.
class JpegDecoder final : public Decoder {
 public:
  // Also works if readHeader never ran, since mJpeg is zero then and the library finds nothing to
  // release.
  ~JpegDecoder() override { jpeg_destroy_decompress(&mJpeg); }

 private:
  FileHeader readHeader(FileBytes&) override;
  void readPixels(FileBytes&) override {}
  uint8_t const* getRow(int y) override;

  template<class Work> void call(Work const&);
  void start();
  void skip(long count);
  bool readMore();
  static JpegDecoder& get(void* jpeg) {
    return *static_cast<JpegDecoder*>(static_cast<j_common_ptr>(jpeg)->client_data);
  }

  jpeg_decompress_struct mJpeg{};
  jpeg_error_mgr mErrors{};
  std::jmp_buf mWayOut;
  jpeg_source_mgr mSource{};
  uint64_t mPlace = 0;  // in the file
  uint8_t mPart[16 << 10];
  std::vector<uint8_t> mRow;
  int mNextRow = 0;
};

// Only functions of the library and plain data: its errors jump out of them.
template<class Work> void JpegDecoder::call(Work const& work) {
  if (setjmp(mWayOut)) throw Damaged();
  work();
  // libjpeg only warns about much damage and goes on with made-up data; here a warning is as bad
  // as an error.
  if (mErrors.num_warnings > 0) throw Damaged();
}

void JpegDecoder::skip(long count) {
  if (count <= 0) return;
  // mPlace is already behind the buffer, so only what the buffer lacks moves it: with 100 bytes
  // there, skipping 300 empties it and adds 200.
  size_t const here = std::min(size_t(count), mSource.bytes_in_buffer);
  mSource.next_input_byte += here;
  mSource.bytes_in_buffer -= here;
  mPlace += size_t(count) - here;
}

bool JpegDecoder::readMore() {
  mSource.next_input_byte = mPart;
  mSource.bytes_in_buffer = mContent->read(mPart, sizeof mPart, mPlace);
  mPlace += mSource.bytes_in_buffer;
  // The library calls this while call is running, so mWayOut is set.
  if (mSource.bytes_in_buffer == 0) std::longjmp(mWayOut, 1);
  return true;
}

void JpegDecoder::start() {
  mPlace = 0;
  // Forgets the bytes of an earlier pass, so that the library sees the file from its beginning.
  mSource.bytes_in_buffer = 0;
  call([this] {
    jpeg_abort_decompress(&mJpeg);
    jpeg_read_header(&mJpeg, true);
  });
}

FileHeader JpegDecoder::readHeader(FileBytes&) {
  constexpr int PROFILE = JPEG_APP0 + 2, LONGEST = 0xFFFF;
  // Creating the decompressor can already fail, so errors need their way out first. It keeps err
  // and client_data but clears src, which is therefore set after it.
  mJpeg.err = jpeg_std_error(&mErrors);
  mJpeg.client_data = this;
  mErrors.error_exit = [](j_common_ptr jpeg) { std::longjmp(get(jpeg).mWayOut, 1); };
  mErrors.output_message = [](j_common_ptr) {};
  mSource.init_source = mSource.term_source = [](j_decompress_ptr) {};
  mSource.fill_input_buffer = [](j_decompress_ptr jpeg) -> boolean { return get(jpeg).readMore(); };
  mSource.skip_input_data = [](j_decompress_ptr jpeg, long count) { get(jpeg).skip(count); };
  mSource.resync_to_restart = jpeg_resync_to_restart;
  call([this] {
    jpeg_create_decompress(&mJpeg);
    mJpeg.src = &mSource;
    // Has to come before the header is read, or the library drops the markers with the colour
    // profile.
    jpeg_save_markers(&mJpeg, PROFILE, LONGEST);
  });
  start();
  if (mJpeg.num_components != 1 && mJpeg.num_components != 3) throw Problem("it is an unusual JPEG file");
  FileHeader header = makeHeader(mJpeg.image_width, mJpeg.image_height, mJpeg.num_components);
  header.colorSpace = "sRGB";
  JOCTET* profile = nullptr;
  unsigned size = 0;
  call([&] { jpeg_read_icc_profile(&mJpeg, &profile, &size); });
  if (profile) header.profile.assign(profile, profile + size);
  // The library leaves this memory to its caller; without a profile the pointer is null, which
  // free accepts.
  std::free(profile);
  return header;
}

uint8_t const* JpegDecoder::getRow(int y) {
  // Row 0 begins a new pass. The library cannot go back, so if rows have been read, the file is
  // started again.
  if (y == 0) {
    if (mNextRow > 0) start();
    mNextRow = 0;
    mRow.resize(mHeader.getRowSize());
    call([this] { jpeg_start_decompress(&mJpeg); });
  }
  // Rows on the way to y are decoded and overwritten. The result is valid until the next row is
  // asked for.
  for (; mNextRow <= y; ++mNextRow)
    call([this] {
      JSAMPROW row = mRow.data();
      jpeg_read_scanlines(&mJpeg, &row, 1);
    });
  return mRow.data();
}

}

std::unique_ptr<Decoder> makeJpegDecoder() { return std::make_unique<JpegDecoder>(); }

}
