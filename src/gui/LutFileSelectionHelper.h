#pragma once

#include "cinema/Filename.h"
#include "foundation/Stack.h"
#include "kestal/Path.h"

namespace Kestal::Nubrix {

// The colour look-up tables of a folder, one of them chosen. What is chosen only changes by the calls that choose: a
// table that is missing for a while stays chosen.
class LutFileSelectionHelper {
 public:
  LutFileSelectionHelper() { setDefaultPath(); }

  static Io::Path getDefaultPath();  // the folder of the built-in tables; empty when there is none
  static Filename getDefaultC4DPath();
  static Filename getDefaultFile();  // the first of them

  void setDefaultPath() { setPath(getDefaultPath(), true); }
  // A folder, of which the first table is chosen, or a table. checkFile: what does not exist is a folder.
  void setPath(Io::Path const&, bool checkFile);
  void setFile(Filename const&);  // as it is, also when it is missing
  void selectFileByIndex(int index);
  void updateCache(bool force);  // lists the folder again, unless that was done a moment ago

  Io::Path const& getDirectory() const { return directory; }
  Filename getC4DDirectory() const;
  Filename getC4DPath() const;                                         // the chosen table
  Stack<String> const& getFileChoices() const { return fileChoices; }  // without their extension
  int getSelectedFileIndex() const { return selectedFileIndex; }       // -1: it is not in the folder

 private:
  void selectListed();

  Stack<Io::Path> mFiles;
  Stack<String> fileChoices;  // their names
  int lastUpdateTime = 0;
  Io::Path directory, selectedFile;
  int selectedFileIndex = -1;
};

}
