// Pictures that the frame buffer saves in the background.
#include <sys/resource.h>

#include <QImage>
#include <QLabel>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <set>

#include "FrameBufferTest.h"
#include "cinema/HostScript.h"
#include "dialogs/WxFrameBuffer.h"
#include "kestal/FileDialogs.h"
#include "support/ThreadRefusal.h"

namespace {

// The fixture fills the session's frame buffer by hand or by a render, answers the save dialogs
// from a script, and looks at the PNG files that appear in the folder. Saving goes on after
// saveAll has returned, so a test calls finishSaving before it looks at the files. The messages in
// the window come through the event loop and are waited for with PumpUntil.
class FrameBufferFiles : public FrameBufferWindow {
 protected:
  // A picture of one colour with passes of these names
  static IFrameBuffer& makePicture(Kestal::Pixel size, std::vector<char const*> const& passes) {
    // This is the session's own frame buffer, so what is set here is what the window saves. The
    // region covers the whole size, and the passes keep the order of the names.
    IFrameBuffer& frame = getNubrixPlugin()->globalSession->core->getFrameBuffer();
    frame.setSizeAndRegion(size, {{0, 0}, size});
    for (char const* const name : passes) {
      RenderElementData element;
      element.elementType = RenderElementType::Shadows;
      element.name = Kestal::String::fromAscii(name);
      frame.addElement(element);
    }
    return frame;
  }
  // Both answers are laid down before the save begins, because the dialogs ask while it runs.
  void saveAll() {
    Kestal::Wx::FileDialogScript::get().answer(
        {Kestal::Io::Path(Kestal::String::fromUtf8((folder / "shot.png").string()))});
    HostScript::Get().OnDialog("Image save", [](DialogDriver& dialog) { dialog.Press(1); });
    VfbUser(getWindow()).saveAll();
  }
  std::set<std::string> findFiles() const {
    std::set<std::string> files;
    // A directory has no fixed order; the sorted set makes the comparison independent of it.
    for (auto const& file : std::filesystem::directory_iterator(folder))
      if (file.path().extension() == ".png") files.insert(file.path().filename());
    return files;
  }
  // A part of the text is enough. The window must be open, since the labels are looked up from its
  // canvas.
  static bool says(char const* text) {
    auto const labels = findCanvas()->window()->findChildren<QLabel*>();
    return std::ranges::any_of(labels, [&](QLabel* each) { return each->text().contains(text); });
  }
};

}

// Passes may have the same name, and some file systems see no difference between large and small letters.
TEST_F(FrameBufferFiles, EveryPassHasAFileOfItsOwn) {
  makePicture({8, 4}, {"Key", "Key", "key", "a/b"});
  saveAll();
  WxFrameBuffer::getInstance()->finishSaving();
  // The first Key keeps its name, the second gets 1, and key gets 2 because it differs from them
  // only in case. The slash cannot stand in a file name and becomes an underscore.
  EXPECT_EQ(findFiles(),
            (std::set<std::string>{"shot.png", "shot_Key.png", "shot_Key1.png", "shot_key2.png", "shot_a_b.png"}));
}

TEST_F(FrameBufferFiles, AreThereAtOnceWhenTheSystemHasNoThreadForThem) {
  makePicture({8, 4}, {"Key"});
  // The refusal lasts to the end of the test. There is no finishSaving here: the files must be
  // complete when saveAll returns.
  ThreadRefusal const refusal;
  saveAll();
  EXPECT_EQ(findFiles(), (std::set<std::string>{"shot.png", "shot_Key.png"}));
}

TEST_F(FrameBufferFiles, OneQuestionComesBeforeAnyIsReplaced) {
  makePicture({8, 4}, {"Key", "Fill"});
  // The text is no image, so QImage stays null for as long as the old file is there. That is how
  // isKept tells the old file from a new one.
  std::ofstream(folder / "shot_Fill.png") << "yesterday";
  auto const isKept = [&] { return QImage(QString::fromStdString((folder / "shot_Fill.png").string())).isNull(); };
  HostScript& user = HostScript::Get();
  // The refusal comes first, as a yes would replace the old text for good. After a no even the
  // files without a rival are left out, so 1 remains; after a yes there are 3: the picture, Key
  // and Fill.
  for (bool const replaces : {false, true}) {
    user.Reset();
    user.Answer(Ask::Question, replaces, "shot_Fill.png");
    saveAll();
    WxFrameBuffer::getInstance()->finishSaving();
    auto const& shown = user.GetTranscript();
    EXPECT_EQ(std::ranges::count_if(shown, [](UiEvent const& each) { return each.kind == "question"; }), 1);
    EXPECT_EQ(isKept(), !replaces);
    EXPECT_EQ(findFiles().size(), replaces ? 3u : 1u);
  }
}

// The next render waits until the passes are read, and the files have the picture of before.
TEST_F(FrameBufferFiles, ARenderThatBeginsMeanwhileChangesNothing) {
  ASSERT_NO_FATAL_FAILURE(openSmall(SOURCE_DIR "/examples/lightmix.json", 2));
  getWindow().open(2);
  VfbUser user(getWindow());
  user.start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  saveAll();
  WxFrameBuffer::getInstance()->finishSaving();
  std::map<std::string, QImage> expected;
  for (std::string const& file : findFiles()) expected[file] = QImage(QString::fromStdString((folder / file).string()));
  EXPECT_EQ(expected.size(), 3u);
  // The message shows that the first save is over for the window, too, before the second begins.
  ASSERT_TRUE(host->PumpUntil([] { return says("Saved 3 files"); }, LONGEST_WAIT_MS));

  // The files of the first save are still there, so the second one asks before it replaces them.
  HostScript::Get().Answer(Ask::Question, true);
  saveAll();
  // The lamp is removed so that the new render looks different. A file that took its pixels from
  // it would not equal the expected one.
  document->FindObject("Left lamp")->Remove();
  user.start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  WxFrameBuffer::getInstance()->finishSaving();
  for (auto const& [file, picture] : expected)
    EXPECT_EQ(QImage(QString::fromStdString((folder / file).string())), picture) << file;
}

TEST_F(FrameBufferFiles, WhatCannotBeSavedIsNamed) {
  // By default this signal ends the process when a file grows past the limit. Ignored, it lets the
  // write fail with an error instead.
  signal(SIGXFSZ, SIG_IGN);
  makePicture({64, 64}, {"Key"});
  getWindow().open(2);
  ClearConsole();
  rlimit unlimited{};
  getrlimit(RLIMIT_FSIZE, &unlimited);
  // Only the soft limit goes down, so it can be raised again. 32 bytes do not even hold the start
  // of a PNG, whose signature and header chunk take 8 + 25 = 33.
  rlimit const full{32, unlimited.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  saveAll();
  WxFrameBuffer::getInstance()->finishSaving();
  // The limit holds for the whole process, so it stays until the writing is over and is lifted
  // before anything else needs a file.
  setrlimit(RLIMIT_FSIZE, &unlimited);
  std::string said;
  for (std::string const& line : takeLines()) said += line + "\n";
  EXPECT_NE(said.find("Failed to save image: " + (folder / "shot.png").string()), std::string::npos) << said;
  EXPECT_TRUE(host->PumpUntil([] { return says("Only 0 of 2 files were saved"); }, LONGEST_WAIT_MS));
}
