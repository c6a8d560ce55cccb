// Links: a box that takes drops, shows its node and selects it. Those to shaders make one from a menu.
#include <QMouseEvent>
#include <QPainter>
#include <QStyle>
#include <QWidget>
#include <algorithm>

#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/Description.h"
#include "cinema/HostScript.h"
#include "cinema/Menus.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/HostStyle.h"
#include "cinema/src/gui/LinkRules.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NodePictures.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// MakeShader passes these on as if chosen in the menu: a dropped file goes as UseFile, a shader of
// another node as CopyShader. ClearShader is handled in OpenMenu.
constexpr Int32 CopyShader = 99989, UseFile = 99990, ClearShader = 99992;  // entries of the shader menu
constexpr Int32 Nodes = 201, File = 202;                                   // what is dropped

class Link;

// The widget of a Link: it paints what ShowTarget has put into its public fields and passes
// clicks, keys and drops on to `link`. The constructor of Link sets that pointer, and the handlers
// use it without a check, so a box can't do without its Link. A slot is the narrow form, with
// picture and arrow but no name.
class LinkBox : public QWidget, public DropTarget {
 public:
  explicit LinkBox(bool isSlot) : mIsSlot(isSlot) {
    setFocusPolicy(Qt::StrongFocus);
    setAttribute(Qt::WA_Hover);
    setSizePolicy(isSlot ? QSizePolicy::Fixed : QSizePolicy::Expanding, QSizePolicy::Fixed);
  }
  Link* link = nullptr;
  QPixmap picture;
  QString name;
  bool isNone = true;  // nothing is linked

  QSize sizeHint() const override {
    return {Look::Scaled(mIsSlot ? Look::SlotWidth : 100), Look::Scaled(Look::RowHeight)};
  }
  QSize minimumSizeHint() const override { return sizeHint(); }
  QRect GetPicturePlace() const { return {0, 0, height(), height()}; }
  // In a slot the rest beside the square picture; else a strip at the right end. At a width of
  // 100, unscaled, it begins at 82 and is 18 wide.
  QRect GetArrowPlace() const {
    int const left = mIsSlot ? height() : width() - Look::Scaled(18);
    return {left, 0, width() - left, height()};
  }

 private:
  void paintEvent(QPaintEvent*) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void leaveEvent(QEvent*) override { update(); }
  void mouseMoveEvent(QMouseEvent*) override { update(); }
  Int32 Hover(DragContent const& content, int x, int y) override;
  Bool Take(DragContent const& content, int x, int y) override;
  void Lose(DragContent const&) override { SetDropping(false); }
  void SetDropping(bool on) {
    mIsDropping = on;
    update();
  }
  bool const mIsSlot;
  bool mIsDropping = false;
};

// Holds the target as a BaseLink and asks for the node each time it is needed, so a target that is
// gone counts as none. SetValue takes a value from outside and reports nothing. What the user
// does, by menu, drop or key, ends in Replace, which shows, reports and cleans up.
class Link : public Gadget {
 public:
  Link(GadgetOrder const& order, LinkBox* box)
      : Gadget(order, box),
        mBox(box),
        mRules(order.settings, *this),
        mLabel(ToQt(order.settings.GetString(DescKey::Name))),
        mTakesShaders(order.settings.GetBool(DescKey::TakesShaders)) {
    box->link = this;
  }
  GeData GetValue() const override { return GeData(mTarget); }
  Bool SetValue(GeData const& value, Bool mixed) override {
    BaseLink const* const link = value.GetBaseLink();
    mTarget = link ? *link : BaseLink();
    mIsMixed = mixed;
    ShowTarget();
    return true;
  }
  // A shader by its type, from the menu; everything else is dropped on it.
  Bool Enter(GeData const& value) override {
    if (value.GetType() == DataType::Integer) {
      // The answer has to be there before the click, since the click opens the menu that asks for
      // it.
      HostScript::Get().Answer(Ask::Popup, value);
      QPoint const arrow = mBox->GetArrowPlace().center();
      Hand::Click(*mBox, arrow.x(), arrow.y());
      return true;
    }
    AtomArray nodes;
    nodes.Append(value.GetLink(nullptr));
    if (!nodes.At(0)) return Replace(nullptr);
    DropTarget& target = *mBox;
    // Hover decides and Take acts, as in a real drop, so a node that the rules refuse changes
    // nothing and gives false. The box ignores the place, 1, 1.
    return target.Hover({Nodes, &nodes}, 1, 1) == Cursor::DropAccepted && target.Take({Nodes, &nodes}, 1, 1);
  }
  String GetText() const override { return FromQt(mBox->name); }

  void Select() {
    BaseList2D* const target = mTarget.ForceGetLink();
    if (!target) return OpenMenu();
    enum Mode { Objects = 1, Tags, Materials, Shaders };
    Int32 const kind = target->GetKind();
    // A kind that is none of these three is shown among the objects.
    Int32 const mode = kind == NodeType::Shader     ? Shaders
                       : kind == NodeType::Material ? Materials
                       : kind == NodeType::Tag      ? Tags
                                                    : Objects;
    ActiveObjectManager_SetObject(mode, target, 0, {});
  }

  void OpenMenu() {
    if (!mTakesShaders) {
      // Tells two null answers apart: with `cleared` the link is emptied, without it the menu was
      // closed and the link stays.
      Bool cleared = false;
      BaseList2D* const chosen = mRules.Ask(*mBox, &cleared);
      if (chosen || cleared) Replace(chosen);
      return;
    }
    BaseContainer menu;
    FillShaderMenu(menu, static_cast<BaseShader*>(mTarget.ForceGetLink()), owner ? owner->GetNode() : nullptr, 0);
    QPoint const below = mBox->mapToGlobal(mBox->GetArrowPlace().bottomLeft());
    Int32 const chosen = ShowPopupMenu(nullptr, below.x(), below.y(), menu);
    // Clearing goes through Replace, so the former shader can be removed with its link. 0 means
    // that nothing was chosen.
    if (chosen == ClearShader)
      Clear();
    else if (chosen)
      MakeShader(chosen, nullptr, nullptr);
  }
  void Clear() { Replace(nullptr); }

  Bool Fits(DragContent const& content) const { return TakesFile(content) || !mRules.FindFitting(content).empty(); }
  Bool TakesFile(DragContent const& content) const { return mTakesShaders && content.type == File; }

  Bool Drop(DragContent const& content) {
    if (TakesFile(content)) return MakeShader(UseFile, static_cast<Filename const*>(content.object), nullptr);
    std::vector<BaseList2D*> const fitting = mRules.FindFitting(content);
    if (fitting.empty()) return false;
    // Of several nodes that fit, the first is taken.
    BaseList2D* const node = fitting.front();
    // A shader belongs to one node: others get a copy.
    BaseList2D const* const around = owner ? owner->GetNode() : nullptr;
    // A shader of material A dropped on a link of material B is copied; dropped on another link of
    // A, it is linked itself, and both then share it. Without a node around there is nobody to own
    // a copy, and MakeShader gives false.
    if (mTakesShaders && node->GetMain() != around)
      return MakeShader(CopyShader, nullptr, static_cast<BaseShader*>(node));
    return Replace(node);
  }

 private:
  // Makes a shader by an entry of the menu, from a file or as a copy of `source`, and links it,
  // all within one pair of StartUndo and EndUndo. If none is made, the link stays as it was.
  Bool MakeShader(Int32 order, Filename const* file, BaseShader const* source) {
    BaseList2D* const node = owner ? owner->GetNode() : nullptr;
    if (!node) return false;
    BaseDocument* const document = node->GetDocument();
    if (document) document->StartUndo();
    BaseShader* made = nullptr;
    Bool const isMade = HandleShaderMenu(node, made, order, file, source);
    if (isMade) {
      // Some take the former one in.
      InitialChannelData channel{static_cast<BaseShader*>(mTarget.ForceGetLink())};
      if (channel.former && document) document->AddUndo(UNDOTYPE::HIERARCHY_PSR, channel.former);
      // Before Replace, which frees the former shader if no link to it is left. The new one has
      // its chance here to take it in, and the undo above has recorded the former's place by then.
      if (channel.former) made->Message(NodeMessage::InitialChannel, &channel);
      if (document) document->AddUndo(UNDOTYPE::NEWOBJ, made);
      Replace(made);
    }
    if (document) document->EndUndo();
    return isMade;
  }

  // The one way by which the user's changes reach the owner. Null empties the link and counts as
  // success too.
  Bool Replace(BaseList2D* target) {
    // A copy, because SetLink overwrites the target that RemoveUnused has to look for.
    BaseLink const former = mTarget;
    mTarget.SetLink(target);
    mIsMixed = false;
    ShowTarget();
    BaseList2D* const node = owner ? owner->GetNode() : nullptr;
    BaseDocument* const document = node ? node->GetDocument() : nullptr;
    if (document) document->StartUndo();
    Report(GeData(target));
    // After the Report: until the owner has stored the new value, the search would still find the
    // old link there and keep the shader.
    if (mTakesShaders && document) RemoveUnused(*document, former);
    if (document) document->EndUndo();
    return true;
  }

  // A shader that nothing shows any more goes with the link to it.
  static void RemoveUnused(BaseDocument& document, BaseLink const& former) {
    BaseList2D* shader = former.ForceGetLink();
    auto* const around = shader ? static_cast<BaseList2D*>(shader->GetMain()) : nullptr;
    if (!around || !shader->IsInstanceOf(NodeType::Shader)) return;
    // Walks the node that the shader belongs to and what is below it, and compares the links among
    // their values. The first one to the same target ends the walk with false, and the shader
    // stays; so does one that two channels share when one of them is cleared.
    Bool const isUnused = NodeCore::Walk(around, [&](BaseList2D& node) {
      BaseContainer const& values = *node.GetDataInstance();
      for (Int32 i = 0; GeData const* const value = values.DataAt(i); ++i)
        if (BaseLink const* const link = value->GetBaseLink(); link && link->SameTarget(former)) return false;
      return true;
    });
    if (!isUnused) return;
    // Recorded while the shader still exists.
    document.AddUndo(UNDOTYPE::DELETEOBJ, shader);
    BaseList2D::Free(shader);
  }

  void ShowTarget() {
    BaseList2D* const target = mTarget.ForceGetLink();
    mBox->isNone = !target && !mIsMixed;
    mBox->name = mIsMixed ? "various" : target ? ToQt(target->GetName()) : "none";
    // "various" and "none" are not empty, so an empty name comes from a target, which is not null
    // here.
    if (mBox->name.isEmpty()) mBox->name = ToQt(target->GetTypeName());
    mBox->picture = target && !mIsMixed ? PictureOf(*target, mBox->sizeHint().height() - 4) : QPixmap();
    // A slot paints no name, so the tooltip tells it, as in "Label: Noise".
    if (kind == GadgetKind::ShaderSlot) mBox->setToolTip(mLabel + (target ? ": " + mBox->name : ""));
    mBox->update();
  }

  LinkBox* const mBox;
  LinkRules const mRules;
  QString const mLabel;
  Bool const mTakesShaders;
  BaseLink mTarget;
  Bool mIsMixed = false;
};

void LinkBox::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  QRect const place = GetPicturePlace(), arrow = GetArrowPlace();
  bool const isHot = underMouse() && isEnabled();
  QColor const edge = palette().color(mIsDropping || hasFocus() ? QPalette::Highlight : QPalette::Shadow);
  painter.setPen(edge);
  painter.setBrush(palette().color(QPalette::Button).lighter(isHot ? 120 : 100));
  painter.setRenderHint(QPainter::Antialiasing);
  // Moved in by half a pixel, so that the line one pixel wide fills whole pixels and isn't smeared
  // over two.
  painter.drawRoundedRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), 2, 2);
  painter.setRenderHint(QPainter::Antialiasing, false);
  if (!picture.isNull()) {
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    QSize const size = picture.deviceIndependentSize().toSize();
    painter.drawPixmap(place.center() - QPoint(size.width() - 1, size.height() - 1) / 2, picture);
    painter.setOpacity(1);
  }
  // In a slot the arrow begins right behind the picture's square, so the line takes the last
  // column of that square.
  painter.fillRect(place.right() + (mIsSlot ? 0 : 1), 1, 1, height() - 2, palette().color(QPalette::Shadow));
  DrawArrow(painter, arrow, Qt::DownArrow, palette().color(QPalette::ButtonText));
  if (mIsSlot) return;
  // Begins 7 behind the picture and ends 1 before the arrow, before scaling; hence the 8.
  QRect const text(place.right() + Look::Scaled(7), 0, arrow.left() - place.right() - Look::Scaled(8), height());
  painter.setPen(palette().color(isNone ? QPalette::PlaceholderText : QPalette::ButtonText));
  painter.drawText(text, Qt::AlignLeft | Qt::AlignVCenter,
                   fontMetrics().elidedText(name, Qt::ElideRight, text.width()));
}

void LinkBox::mouseReleaseEvent(QMouseEvent* event) {
  // Acts on release, so whoever drags off the box before letting go has called the click off.
  if (event->button() != Qt::LeftButton || !rect().contains(event->pos())) return event->ignore();
  GetArrowPlace().contains(event->pos()) ? link->OpenMenu() : link->Select();
}

void LinkBox::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Space || event->key() == Qt::Key_Down)
    link->OpenMenu();
  else if (event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace)
    link->Clear();
  else
    QWidget::keyPressEvent(event);
}

Int32 LinkBox::Hover(DragContent const& content, int, int) {
  Bool const fits = isEnabled() && (link->Fits(content));
  // The frame lights up just for what would be taken; a disabled box refuses everything.
  SetDropping(fits);
  return fits ? Cursor::DropAccepted : Cursor::Forbidden;
}
Bool LinkBox::Take(DragContent const& content, int, int) {
  SetDropping(false);
  return isEnabled() && link->Drop(content);
}

}

std::unique_ptr<Gadget> MakeLink(GadgetOrder const& order) {
  return std::make_unique<Link>(order, new LinkBox(order.kind == GadgetKind::ShaderSlot));
}
