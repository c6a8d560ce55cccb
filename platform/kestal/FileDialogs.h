#pragma once

#include "kestal/Path.h"
#include "kestal/WindowSystem.h"

namespace Kestal::Wx {

// flag 1: a new name; 0: an existing file; 2 with 1: the caller asks before it replaces files
Io::Path filenameSaveDlg(WindowHandle parent, String const& title, ArrayView<Io::FileFilter const>, int flags,
                         Io::Path const& start);
Stack<Io::Path> multiFilenameOpenDlg(WindowHandle parent, String const& title, ArrayView<Io::FileFilter const>,
                                     Io::Path const& start);

// Answers the file dialogs in the user's place: from answer() or from the file that the variable KESTAL_DIALOG_SCRIPT
// names, one dialog per line, its paths separated by tabs. Without an answer the person at the screen is asked; where
// nobody can see it the dialog counts as cancelled.
class FileDialogScript {
 public:
  struct Shown {
    String title;
    Stack<Io::FileFilter> filters;
    int flags = 0;
    Io::Path start;
  };
  static FileDialogScript& get();
  void answer(Stack<Io::Path>);  // used up in order
  Stack<Shown> takeShown();

  Stack<Io::Path> show(Shown);  // what a dialog does: notes it and takes the next answer

 private:
  FileDialogScript();

  SimpleLock mLock;
  Stack<Stack<Io::Path>> mAnswers;
  Stack<Shown> mShown;
};

}
