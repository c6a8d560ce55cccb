// Names of files and folders: typed, chosen in the file dialog, or dropped.
#include <QHBoxLayout>
#include <QLineEdit>
#include <QPushButton>

#include "cinema/HostScript.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"

namespace {

constexpr Int32 TakesFolders = 10000, HasNoField = 10004;  // settings
constexpr Int32 DroppedFile = 202;

class FileField : public Gadget {
 public:
  // The gadget's widget is itself the drop target, because a drag looks for targets among the
  // widgets below the pointer.
  struct Box : QWidget, DropTarget {
    Int32 Hover(DragContent const& content, int, int) override {
      return isEnabled() && content.type == DroppedFile ? Cursor::DropAccepted : Cursor::Forbidden;
    }
    Bool Take(DragContent const& content, int, int) override {
      if (content.type != DroppedFile) return false;
      // Takes the same way as a typed or chosen name, so the dialog hears of it.
      owner->Change(*static_cast<Filename const*>(content.object));
      return true;
    }
    FileField* owner = nullptr;
  };
  FileField(GadgetOrder const& order, Box* box)
      : Gadget(order, box), mTakesFolders(order.settings.GetBool(TakesFolders)) {
    box->owner = this;
    auto* const row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(Look::Scaled(Look::RowGap));
    mEdit = new QLineEdit;
    mButton = new QPushButton(order.settings.GetBool(HasNoField) ? "Choose…" : "…");
    row->addWidget(mEdit, 1);
    row->addWidget(mButton);
    mEdit->setVisible(!order.settings.GetBool(HasNoField));
    // Asks isVisibleTo, because the box is not on the screen yet and isVisible would be false even
    // for a field that will show.
    if (mEdit->isVisibleTo(box)) mButton->setFixedWidth(Look::Scaled(24));
    box->setFocusProxy(mEdit);
    QObject::connect(mEdit, &QLineEdit::editingFinished, [this] {
      // Qt also sends this when the focus leaves an untouched field. The mark keeps such a name
      // from being reported, and since Change clears it, Return and the loss of focus after it
      // report once.
      if (mEdit->isModified()) Change(FromQt(mEdit->text()));
    });
    QObject::connect(mEdit, &QLineEdit::returnPressed, mEdit, &QWidget::clearFocus, Qt::QueuedConnection);
    QObject::connect(mButton, &QPushButton::clicked, [this] { Ask(); });
  }
  GeData GetValue() const override { return mFile; }
  Bool SetValue(GeData const& value, Bool mixed) override {
    mFile = value.GetType() == DataType::String ? Filename(value.GetString()) : value.GetFilename();
    QString const text = mixed ? QString() : ToQt(mFile.GetString());
    mEdit->setPlaceholderText(mixed ? "various" : "none");
    // What the user is typing is not overwritten by a value from outside.
    if (mEdit->hasFocus() && mEdit->isModified()) return true;
    mEdit->setText(text);
    // The name of the file says more than where it lies.
    mEdit->setCursorPosition(int(text.size()));
    mEdit->setToolTip(text);
    return true;
  }
  Bool Enter(GeData const& value) override {
    Filename const file = value.GetType() == DataType::String ? Filename(value.GetString()) : value.GetFilename();
    // With a field the name is typed. Without one the answer for the file dialog is laid down
    // first, because the click leads to Ask, which wants it at once.
    if (mEdit->isVisible()) {
      Hand::Type(*mEdit, file.GetString());
    } else {
      HostScript::Get().Answer(::Ask::File, file);
      Hand::Click(*mButton);
    }
    return true;
  }
  String GetText() const override { return mFile.GetString(); }

 private:
  void Ask() {
    constexpr Int32 AnyFile = 0, Load = 0, Folder = 2;
    // A copy, so that mFile stays as it was if the user cancels.
    Filename file = mFile;
    if (file.FileSelect(AnyFile, mTakesFolders ? Folder : Load, mTakesFolders ? "Choose a folder" : "Choose a file"))
      Change(file);
  }
  void Change(Filename const& file) {
    // Must come before SetValue, which would otherwise take the text for unfinished typing while
    // the field has the focus, and leave it standing.
    mEdit->setModified(false);
    SetValue(file, false);
    Report(file);
  }
  Bool const mTakesFolders;
  QLineEdit* mEdit;
  QPushButton* mButton;
  Filename mFile;
};

}

std::unique_ptr<Gadget> MakeFileField(GadgetOrder const& order) {
  // The box is made first because the base class wants its widget before the constructor of
  // FileField fills it.
  return std::make_unique<FileField>(order, new FileField::Box);
}
