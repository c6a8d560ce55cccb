#pragma once

#include <vector>

#include "cinema/BaseContainer.h"
#include "cinema/src/FileStamp.h"

// Where the pictures of one render go. A document may come from anybody and name any file of the user's: only pictures
// that renders made here are replaced without a question.
class OutputChoice {
 public:
  // Before the render; main thread. Asks once for all files. What the user wants to keep is left alone, also where
  // nobody can be asked: the new pictures then get names that are free. False: cancelled.
  Bool Ask(BaseDocument& document);
  void Apply(BaseContainer& settings) const;  // to those that the render works with
  // What the render has made; after it, on its thread.
  void Remember(BaseDocument& document, BaseContainer settings) const;

 private:
  struct File {
    Filename name;
    FileStamp stamp;
  };
  static std::vector<Filename> Find(BaseContainer const& settings, BaseDocument& document);
  void TakeFreeNames(BaseContainer& settings, BaseDocument& document);

  Filename mImages, mPasses;  // as the render settings name them
  std::vector<File> mFormer;  // that the render may replace
};

// Pictures that were made here, as the preferences keep them.
namespace MadePictures {
void Remember(Filename const&);  // any thread
Bool Contains(Filename const&);  // and nobody has changed it since
void Load();
void Store();
}  // namespace MadePictures
