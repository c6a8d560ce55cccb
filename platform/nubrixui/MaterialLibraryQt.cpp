/*
 * Shows a library of materials as a grid of pictures beside a tree of categories, with a search
 * field, a size slider and an enlarged preview. The tree's current item and the typed words meet
 * in applyFilter, which lets the model rebuild its list of shown materials. A row of the view is
 * only a position in that list, so rows are turned back into library indices before they reach a
 * callback or the preview. Mouse and keys are handled in the picture list, which calls back into
 * the dialog. The dialog does not own the model, and most of its work stops early when there is
 * none.
 */
#include "nubrixui/MaterialLibraryQt.h"

#include <QApplication>
#include <QBuffer>
#include <QContextMenuEvent>
#include <QHeaderView>
#include <QImageReader>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QMenu>
#include <QPainter>
#include <QPainterPath>
#include <QRegularExpression>
#include <QScreen>
#include <QScrollBar>
#include <QSlider>
#include <QStyledItemDelegate>
#include <QTreeWidget>
#include <QVBoxLayout>

#include "nubrixui/src/QtText.h"

namespace Kestal::Nubrix::MaterialLibraryQt {

using MaterialLibrary::Category;

namespace {

// In pixels. Thumbnails are decoded at 256 and scaled while painting, so moving the size slider
// decodes nothing anew.
constexpr int THUMBNAIL_SIZE = 256, PREVIEW_SIZE = 400, MARGIN = 8, GAP = 8, RADIUS = 4;
constexpr int SMALLEST_CELL = 90, LARGEST_CELL = 260, USUAL_CELL = 136;
constexpr char const* SEPARATOR = " · ";

// The handle starts 3.2 right and down of the lens, about 4.5 from its middle and so just outside
// its radius of 4. Pen and brush stay changed afterwards; callers set their own before they draw
// on.
void drawMagnifier(QPainter& painter, QRectF const& place, bool isHot) {
  painter.setPen(Qt::NoPen);
  painter.setBrush(QColor(0, 0, 0, isHot ? 200 : 130));
  painter.drawEllipse(place);
  painter.setPen(QPen(QColor(isHot ? 0xFFFFFF : 0xD0D0D0), 1.6, Qt::SolidLine, Qt::RoundCap));
  painter.setBrush(Qt::NoBrush);
  QPointF const lens = place.center() - QPointF(1.5, 1.5);
  painter.drawEllipse(lens, 4, 4);
  painter.drawLine(lens + QPointF(3.2, 3.2), lens + QPointF(6.5, 6.5));
}

// A picture with round corners; a plain field with a question mark where there is none.
void drawPicture(QPainter& painter, QRectF const& place, QPixmap const& picture, QPalette const& palette) {
  QPainterPath outline;
  outline.addRoundedRect(place, RADIUS, RADIUS);
  // Save and restore keep the clip to this picture; otherwise the frame and the name painted next
  // would be cut off by it.
  painter.save();
  painter.setClipPath(outline);
  // Painted first, so that it shows through transparent parts of a picture and behind the question
  // mark.
  painter.fillRect(place, palette.color(QPalette::Button));
  if (!picture.isNull()) {
    painter.drawPixmap(place, picture, picture.rect());
  } else {
    painter.setPen(palette.color(QPalette::Disabled, QPalette::Text));
    painter.drawText(place, Qt::AlignCenter, "?");
  }
  painter.restore();
}

}

// --- the model ---

MaterialModel::MaterialModel(SharedPtr<MaterialLibrary::Library> library, QObject* parent)
    : QAbstractListModel(parent), mLibrary(std::move(library)) {
  // Both lists are indexed by the library's own indices and sized only here, so the library must
  // hold its materials before the model is made.
  mCategories.resize(mLibrary->getMaterialCount());
  mThumbnails.resize(mLibrary->getMaterialCount());
  // Comes before filter, which searches the category paths written here.
  describe(mLibrary->getRoot(), {});
  filter(nullptr, {});
}

// Goes down the tree and gives each material the path of the first category that lists it. Gold
// within Metals is reached with "Metals", then "Metals · Gold"; the root adds no name of its own.
void MaterialModel::describe(Category const& category, QString const& path) {
  // Materials listed in the root itself get an empty path, which still counts as unset, so a
  // category further down can name them.
  for (int const index : category.materials)
    if (mCategories[index].isEmpty()) mCategories[index] = path;
  for (auto const& child : category.children)
    describe(*child, (path.isEmpty() ? QString() : path + SEPARATOR) + toQt(child->name));
}

// A row past the end also gives −1: with 3 materials shown, row 2 is the last that has one.
int MaterialModel::modelIndexToMaterialIndex(QModelIndex const& index) const {
  return index.isValid() && index.row() < int(mShown.size()) ? mShown[index.row()] : -1;
}
// Qt asks for the children of a row as well; a flat list must answer 0 there.
int MaterialModel::rowCount(QModelIndex const& parent) const { return parent.isValid() ? 0 : int(mShown.size()); }

QVariant MaterialModel::data(QModelIndex const& index, int role) const {
  int const material = modelIndexToMaterialIndex(index);
  if (material < 0) return {};
  switch (role) {
    case Qt::DisplayRole:
      return toQt(mLibrary->getMaterialName(material));
    case Qt::ToolTipRole:
      return toQt(mLibrary->getMaterialName(material)) + "\n" + mCategories[material];
    case Qt::DecorationRole:
      // A null pixmap means not made yet. Decoding waits until a view asks for the picture, which
      // is why the list is mutable in a const method. Where no picture can be read, each request
      // tries again.
      if (mThumbnails[material].isNull()) mThumbnails[material] = loadPreview(material, THUMBNAIL_SIZE);
      return mThumbnails[material];
    default:
      return {};
  }
}

QString MaterialModel::getCategories(int materialIndex) const { return mCategories[materialIndex]; }

QPixmap MaterialModel::loadPreview(int materialIndex, int size) const {
  Stack<uint8_t> const& bytes = mLibrary->getMaterial(materialIndex).preview.get();
  // No copy is made: the array only points into the material's bytes, so it must not outlive this
  // call.
  QByteArray content = QByteArray::fromRawData(reinterpret_cast<char const*>(bytes.data()), bytes.size());
  QBuffer buffer(&content);
  QImageReader reader(&buffer);
  // Fits the longer side to the size and keeps the proportions: 512 by 256 becomes 256 by 128 for
  // a size of 256. Smaller images are enlarged too.
  reader.setScaledSize(reader.size().scaled(size, size, Qt::KeepAspectRatio));
  // A failed read yields a null pixmap, for which drawPicture shows the question mark.
  return QPixmap::fromImage(reader.read());
}

// Collects the materials of the category and all below it, drops those that lack a wanted word,
// then swaps the result in within a model reset.
void MaterialModel::filter(Category const* category, QString const& words) {
  // Where to look
  std::vector<int> candidates;
  std::vector<bool> isTaken(mCategories.size());
  // A material may stand in several categories but is shown once, at its first place: lists of 0,
  // 2 and then 2, 1 give 0, 2, 1.
  auto const take = [&](int index) {
    if (!isTaken[index]) candidates.push_back(index);
    isTaken[index] = true;
  };
  // Takes itself as an argument, since a lambda cannot name itself to recurse. A category's own
  // materials come before those of its children.
  auto const visit = [&](Category const& each, auto const& self) -> void {
    for (int const index : each.materials) take(index);
    for (auto const& child : each.children) self(*child, self);
  };
  visit(category ? *category : mLibrary->getRoot(), visit);
  if (!category)
    for (int i = 0; i < int(mCategories.size()); ++i) take(i);  // those without a category come last

  // What fits
  std::vector<QRegularExpression> wanted;
  // A word must follow the start of the text or a character that is not part of a word: "go" finds
  // "Gold" but not "Mango". Escaping makes typed signs such as a dot or a bracket match
  // themselves, and the Unicode option counts letters beyond ASCII as parts of words.
  for (QString const& word : words.simplified().split(' ', Qt::SkipEmptyParts))
    wanted.emplace_back("(?:^|[^\\w])" + QRegularExpression::escape(word),
                        QRegularExpression::CaseInsensitiveOption | QRegularExpression::UseUnicodePropertiesOption);
  // Words may match in any order, some in the name and some in the categories. With nothing typed
  // the list of words is empty and every material fits.
  auto const fits = [&](int index) {
    QString const text = toQt(mLibrary->getMaterialName(index)) + " " + mCategories[index];
    return std::ranges::all_of(wanted, [&](QRegularExpression const& word) { return text.contains(word); });
  };
  std::erase_if(candidates, [&](int index) { return !fits(index); });

  // The reset makes views drop their selection and invalidates persistent indices, such as those
  // of the hovered and the dragged cell. Without it they would go on pointing at rows that now
  // show other materials.
  beginResetModel();
  mShown = std::move(candidates);
  endResetModel();
}

// --- the list of pictures ---

// Draws and tells what the mouse does by itself: it may stand in a window that is not Qt's.
class BrowserDialog::MaterialList : public QListView {
 public:
  explicit MaterialList(BrowserDialog& dialog) : QListView(&dialog), mDialog(dialog) {
    setViewMode(IconMode);
    // Static also turns off Qt's own dragging of items; drags are reported through the dialog's
    // callback instead.
    setMovement(Static);
    setResizeMode(Adjust);
    setUniformItemSizes(true);
    setSelectionMode(SingleSelection);
    setVerticalScrollMode(ScrollPerPixel);
    // The bar keeps its place even when everything fits, so the width that fitCells divides does
    // not depend on the number of rows.
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setFrameShape(NoFrame);
    // Without tracking, move events come only while a button is held, and hovering would go
    // unnoticed.
    setMouseTracking(true);
    viewport()->setAutoFillBackground(false);
    // The view does not take ownership of a delegate; this one is deleted as a child of the list.
    setItemDelegate(new Delegate(*this));
  }
  void setCellSize(int size) {
    mCellSize = size;
    fitCells();
  }
  // Gives −1 without a model as well as for an index beside the cells, so callers need only one
  // test.
  int getMaterial(QModelIndex const& index) const {
    return mDialog.mModel ? mDialog.mModel->modelIndexToMaterialIndex(index) : -1;
  }

 private:
  // Paints a cell as a square picture with the name below it, and marks the selected and the
  // hovered one.
  class Delegate : public QStyledItemDelegate {
   public:
    explicit Delegate(MaterialList& list) : QStyledItemDelegate(&list), mList(list) {}
    QSize sizeHint(QStyleOptionViewItem const&, QModelIndex const&) const override { return mList.gridSize(); }
    void paint(QPainter* painter, QStyleOptionViewItem const& option, QModelIndex const& index) const override {
      painter->setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
      QPalette const& palette = mList.palette();
      bool const isSelected = option.state & QStyle::State_Selected, isHovered = index == mList.mHovered;
      // Half a gap on each side puts whole gaps between neighbours: a cell of 136 leaves a picture
      // 128 wide.
      QRect const cell = option.rect.adjusted(GAP / 2, GAP / 2, -GAP / 2, -GAP / 2);
      QRectF const picture(cell.topLeft(), QSizeF(cell.width(), cell.width()));
      drawPicture(*painter, picture, index.data(Qt::DecorationRole).value<QPixmap>(), palette);
      if (isSelected || isHovered) {
        // The Normal group keeps the selection's colour the same while the window is inactive.
        painter->setPen(QPen(
            isSelected ? mList.mDialog.palette().color(QPalette::Normal, QPalette::Highlight) : QColor(0x909090), 2));
        painter->setBrush(Qt::NoBrush);
        // The pen is 2 wide and centred on its line, so moving in by 1 keeps the stroke within the
        // picture.
        painter->drawRoundedRect(picture.adjusted(1, 1, -1, -1), RADIUS, RADIUS);
      }
      if (isHovered) drawMagnifier(*painter, getMagnifier(option.rect), mList.mIsOnMagnifier);

      // The name gets what the square leaves. With a font height of 16 the grid is 136 by 160, the
      // cell 128 by 152, and 24 remain.
      QRect const line(cell.left(), cell.top() + cell.width(), cell.width(), cell.height() - cell.width());
      painter->setPen(palette.color(isSelected || isHovered ? QPalette::BrightText : QPalette::ButtonText));
      painter->drawText(line, Qt::AlignCenter,
                        option.fontMetrics.elidedText(index.data().toString(), Qt::ElideRight, line.width()));
    }

   private:
    MaterialList& mList;
  };

  // Used for both painting and hit testing, so the drawn magnifier and the place that reacts stay
  // the same.
  static QRect getMagnifier(QRect const& cell) {
    constexpr int SIZE = 22, INSET = GAP / 2 + 5;
    // QRect's right() is the last pixel inside, hence the + 1. A cell 136 wide at 0 puts the
    // magnifier at 105 to 127, which is 5 short of the picture's edge at 132.
    return {cell.right() + 1 - INSET - SIZE, cell.top() + INSET, SIZE, SIZE};
  }

  // As many cells as fit beside each other share the whole width.
  void fitCells() {
    // With a viewport of 601 and a wanted size of 136, 600 / 136 gives 4 columns of 150. The pixel
    // held back keeps a row narrower than the viewport, and at least one column avoids a division
    // by zero when the viewport is narrower than a cell.
    int const width = viewport()->width() - 1, columns = std::max(1, width / mCellSize), cell = width / columns;
    setGridSize({cell, cell + fontMetrics().height() + 8});
    verticalScrollBar()->setSingleStep(cell / 4);
  }
  // Styles colour every other row of lists; pictures stand on one ground.
  bool event(QEvent* event) override {
    // The base class comes first because it lets the style polish the widget; only afterwards can
    // the style's choice be undone.
    bool const isDone = QListView::event(event);
    if (event->type() == QEvent::Polish) setAlternatingRowColors(false);
    return isDone;
  }
  void resizeEvent(QResizeEvent* event) override {
    // The grid is fitted first, so that the base class lays out with cells of the new width.
    fitCells();
    QListView::resizeEvent(event);
  }
  void paintEvent(QPaintEvent* event) override {
    QListView::paintEvent(event);
    // The text appears only when a search leaves nothing; an empty category without a search stays
    // blank.
    if (!model() || model()->rowCount() || mDialog.mSearch->text().isEmpty()) return;
    QPainter painter(viewport());
    painter.setPen(palette().color(QPalette::Disabled, QPalette::Text));
    painter.drawText(viewport()->rect(), Qt::AlignCenter | Qt::TextWordWrap,
                     QString("No material here is called “%1”").arg(mDialog.mSearch->text()));
  }

  // Keeps what is under the mouse, for painting as well as for the press that may follow, and sets
  // tooltip and cursor to match. A place beside the cells gives an invalid index, which clears all
  // of it.
  void hover(QPoint const& place) {
    QModelIndex const index = indexAt(place);
    mIsOnMagnifier = index.isValid() && getMagnifier(visualRect(index)).contains(place);
    mHovered = index;
    viewport()->setToolTip(mIsOnMagnifier ? "Show it large (Space)" : index.data(Qt::ToolTipRole).toString());
    viewport()->setCursor(mIsOnMagnifier    ? Qt::PointingHandCursor
                          : index.isValid() ? Qt::OpenHandCursor
                                            : Qt::ArrowCursor);
    // Both the cell left and the one entered change their look, so the whole viewport is painted
    // again.
    viewport()->update();
  }
  bool viewportEvent(QEvent* event) override {
    // This place lies outside every cell and so ends the hovering.
    if (event->type() == QEvent::Leave) hover({-1, -1});
    if (event->type() == QEvent::ToolTip && !indexAt(static_cast<QHelpEvent*>(event)->pos()).isValid()) return true;
    return QListView::viewportEvent(event);
  }
  void mousePressEvent(QMouseEvent* event) override {
    // A press may come without a move before it, so what lies under the mouse is found anew.
    hover(event->pos());
    mPressed = event->pos();
    // Only a left press on a cell, away from its magnifier, can become a drag; anything else
    // leaves this invalid.
    mDragged = QModelIndex();
    if (event->button() == Qt::LeftButton && !mIsOnMagnifier) mDragged = mHovered;
    QListView::mousePressEvent(event);
    if (event->button() == Qt::LeftButton && mIsOnMagnifier) mDialog.togglePreview(getMaterial(mHovered));
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    // While the left button is down the base class gets no moves either, so it does not begin a
    // selection or drag of its own.
    if (!(event->buttons() & Qt::LeftButton)) return hover(event->pos());
    // Measured as the sum of both directions: with a drag distance of 10, a move by 6 and 4 is
    // enough.
    bool const isFar = (event->pos() - mPressed).manhattanLength() >= QApplication::startDragDistance();
    if (!mDragged.isValid() || !isFar) return;
    int const material = getMaterial(mDragged);
    // Cleared before the callback runs, so that one press starts at most one drag.
    mDragged = QModelIndex();
    mDialog.closeBiggerPreview();
    if (mDialog.mOnDragStart) mDialog.mOnDragStart(material);
  }
  void mouseReleaseEvent(QMouseEvent* event) override {
    mDragged = QModelIndex();
    QListView::mouseReleaseEvent(event);
  }
  // The base class is left out, so the view's own doubleClicked and activated signals stay silent
  // here.
  void mouseDoubleClickEvent(QMouseEvent* event) override {
    int const material = getMaterial(indexAt(event->pos()));
    if (event->button() == Qt::LeftButton && material >= 0 && mDialog.mOnDoubleClick) mDialog.mOnDoubleClick(material);
  }
  // Space, Return, Enter and Backspace end here even when no material is current. Other keys go to
  // the base class, which moves the current cell or hands typed text to keyboardSearch.
  void keyPressEvent(QKeyEvent* event) override {
    int const material = getMaterial(currentIndex());
    switch (event->key()) {
      case Qt::Key_Space:
        if (material >= 0) mDialog.togglePreview(material);
        return;
      case Qt::Key_Return:
      case Qt::Key_Enter:
        if (material >= 0 && mDialog.mOnDoubleClick) mDialog.mOnDoubleClick(material);
        return;
      case Qt::Key_Backspace:
        return mDialog.mSearch->backspace();
      default:
        return QListView::keyPressEvent(event);
    }
  }
  // Instead of jumping to a name, typed text goes into the search field and filters at once, while
  // the focus stays on the list.
  void keyboardSearch(QString const& text) override { mDialog.mSearch->insert(text); }
  // An open preview goes along.
  void currentChanged(QModelIndex const& current, QModelIndex const& previous) override;

  BrowserDialog& mDialog;
  int mCellSize = USUAL_CELL;
  // Persistent, so that a model reset makes them invalid rather than leaving them on another
  // material's row.
  QPersistentModelIndex mHovered, mDragged;
  QPoint mPressed;
  bool mIsOnMagnifier = false;
};

// --- the enlarged preview ---

// A picture as large as it was rendered, with its name. It leaves the keyboard where it is; a click closes it.
class BrowserDialog::Preview : public QWidget {
 public:
  // Has no Qt parent; the dialog's unique_ptr deletes it.
  Preview() : QWidget(nullptr, Qt::Tool | Qt::FramelessWindowHint) {
    setAttribute(Qt::WA_ShowWithoutActivating);
    setFocusPolicy(Qt::NoFocus);
    setToolTip("Click to close");
  }
  void showMaterial(MaterialModel const& model, int index, QRect const& around) {
    material = index;
    // Decoded for the screen's pixels and painted into 400 units: a ratio of 1.5 is rounded to 2
    // and loads 800.
    mPicture = model.loadPreview(index, PREVIEW_SIZE * std::max(1, qRound(devicePixelRatioF())));
    mName = toQt(model.getLibrary().getMaterialName(index));
    mCategories = model.getCategories(index);
    setWindowTitle(mName);
    QRect place(0, 0, PREVIEW_SIZE + 2 * MARGIN, PREVIEW_SIZE + 2 * MARGIN + getLineHeight());
    place.moveCenter(around.center());
    // whole on the screen
    if (QScreen const* const nearest = QGuiApplication::screenAt(around.center()) ?: QGuiApplication::primaryScreen()) {
      // The available part leaves out taskbars and the like. A centre that lies on no screen is
      // served by the primary one.
      QRect const room = nearest->availableGeometry();
      place.moveRight(std::min(place.right(), room.right()));
      place.moveBottom(std::min(place.bottom(), room.bottom()));
      // Left and top are corrected last, so a window larger than the screen still shows its upper
      // left corner.
      place.moveTopLeft({std::max(place.left(), room.left()), std::max(place.top(), room.top())});
    }
    setGeometry(place);
    update();
  }
  // Lets togglePreview tell whether the open picture is the one asked for.
  int material = -1;

 private:
  int getLineHeight() const { return fontMetrics().height() + 12; }
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.fillRect(rect(), palette().color(QPalette::Window));
    painter.setPen(palette().color(QPalette::Shadow));
    // drawRect with a thin pen reaches one pixel beyond the rectangle, so right and bottom are
    // drawn in.
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
    drawPicture(painter, QRectF(MARGIN, MARGIN, PREVIEW_SIZE, PREVIEW_SIZE), mPicture, palette());

    QRect const line(MARGIN + 2, height() - MARGIN / 2 - getLineHeight(), PREVIEW_SIZE - 4, getLineHeight());
    painter.setPen(palette().color(QPalette::Disabled, QPalette::Text));
    // Name and categories share one line; the name is painted second and stays on top where long
    // texts meet.
    painter.drawText(line, Qt::AlignVCenter | Qt::AlignRight, mCategories);
    QFont bold = font();
    bold.setBold(true);
    painter.setFont(bold);
    painter.setPen(palette().color(QPalette::Text));
    painter.drawText(line, Qt::AlignVCenter | Qt::AlignLeft, mName);
  }
  void mousePressEvent(QMouseEvent*) override { hide(); }
  // Some desktops give every new window the keyboard.
  void keyPressEvent(QKeyEvent* event) override {
    if (event->key() == Qt::Key_Space || event->key() == Qt::Key_Escape) hide();
  }

  QPixmap mPicture;
  QString mName, mCategories;
};

// Stands here because it needs the complete Preview class. Only a visible preview follows the
// current cell; a hidden one stays closed, and losing the current cell leaves it as it is.
void BrowserDialog::MaterialList::currentChanged(QModelIndex const& current, QModelIndex const& previous) {
  QListView::currentChanged(current, previous);
  bool const isShown = mDialog.mPreview && mDialog.mPreview->isVisible();
  if (int const material = getMaterial(current); isShown && material >= 0) mDialog.openBiggerPreview(material);
}

// --- the whole ---

BrowserDialog::BrowserDialog(QWidget* parent) : QWidget(parent) {
  setWindowTitle("Material Library");
  setMinimumSize(420, 280);
  resize(800, 600);
  int const row = fontMetrics().height() + 8;

  mSearch = new QLineEdit;
  mSearch->setPlaceholderText("Search");
  mSearch->setClearButtonEnabled(true);
  mSearch->setFixedHeight(row);
  connect(mSearch, &QLineEdit::textChanged, this, [this] { applyFilter(); });

  mCategories = new QTreeWidget;
  mCategories->setColumnCount(2);
  mCategories->setHeaderHidden(true);
  mCategories->setFrameShape(QFrame::NoFrame);
  mCategories->setIndentation(12);
  mCategories->setFixedWidth(170);
  mCategories->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  // The name column takes the spare width and the column of counts stays as narrow as its numbers.
  mCategories->header()->setStretchLastSection(false);
  mCategories->header()->setMinimumSectionSize(20);
  mCategories->header()->setSectionResizeMode(0, QHeaderView::Stretch);
  mCategories->header()->setSectionResizeMode(1, QHeaderView::ResizeToContents);
  connect(mCategories, &QTreeWidget::currentItemChanged, this, [this] { applyFilter(); });

  mList = new MaterialList(*this);

  mCount = new QLabel;
  mSize = new QSlider(Qt::Horizontal);
  // The range has to come before the value, because a slider starts with 0 to 99 and would cut 136
  // down to 99.
  mSize->setRange(SMALLEST_CELL, LARGEST_CELL);
  mSize->setValue(USUAL_CELL);
  mSize->setFixedWidth(120);
  mSize->setToolTip("Size of the pictures");
  connect(mSize, &QSlider::valueChanged, this, [this](int size) { mList->setCellSize(size); });

  // Left where to look, right what there is.
  auto* const left = new QVBoxLayout;
  left->setSpacing(MARGIN);
  left->addWidget(mSearch);
  left->addWidget(mCategories, 1);
  auto* const foot = new QHBoxLayout;
  foot->setContentsMargins(GAP / 2, 0, GAP / 2, 0);
  foot->addWidget(mCount, 1);
  foot->addWidget(mSize);
  auto* const right = new QVBoxLayout;
  right->setSpacing(GAP / 2);
  right->addWidget(mList, 1);
  right->addLayout(foot);
  auto* const whole = new QHBoxLayout(this);
  whole->setContentsMargins(MARGIN, MARGIN, MARGIN, MARGIN);
  whole->setSpacing(MARGIN);
  whole->addLayout(left);
  whole->addLayout(right, 1);
  // Keeps the left column at the tree's fixed width, so that resizing the window widens only the
  // pictures.
  mSearch->setFixedWidth(mCategories->width());
}

// Defined here because the unique_ptr needs the complete Preview class to delete it.
BrowserDialog::~BrowserDialog() = default;

void BrowserDialog::setMaterialModel(MaterialModel* model) {
  closeBiggerPreview();
  // Set before the list gets its model, since the list translates its indices through this
  // pointer. The categories come last, as they filter the new model.
  mModel = model;
  mList->setModel(model);
  listCategories();
}

// Fills the tree anew, selects the item for everything and filters once. The items keep plain
// pointers into the library's categories, so the tree must be filled again when those change.
void BrowserDialog::listCategories() {
  // Clearing and selecting would each call applyFilter on a half-filled tree; with signals blocked
  // it is called once at the end.
  QSignalBlocker const quiet(mCategories);
  mCategories->clear();
  if (!mModel) return;
  auto const add = [&](QTreeWidgetItem* item, QString const& name, int count) {
    item->setText(0, name);
    item->setText(1, QString::number(count));
    item->setTextAlignment(1, Qt::AlignRight | Qt::AlignVCenter);
    item->setForeground(1, palette().color(QPalette::Disabled, QPalette::Text));
  };
  // Returns the number of entries in a category and all below it: one with 2 of its own and a
  // child with 3 shows 5. The child's item is attached before its own children are added to it.
  auto const addBelow = [&](Category const& parent, QTreeWidgetItem* above, auto const& self) -> int {
    int all = parent.materials.size();
    for (auto const& child : parent.children) {
      auto* const item = new QTreeWidgetItem;
      above ? above->addChild(item) : mCategories->addTopLevelItem(item);
      item->setData(0, Qt::UserRole, QVariant::fromValue(static_cast<void const*>(child.get())));
      int const count = self(*child, item, self);
      add(item, toQt(child->name), count);
      all += count;
    }
    return all;
  };
  // Carries no category pointer, which applyFilter reads as null and so as all categories.
  auto* const everything = new QTreeWidgetItem(mCategories);
  add(everything, "All materials", mModel->getLibrary().getMaterialCount());
  addBelow(mModel->getLibrary().getRoot(), nullptr, addBelow);
  // Room for the arrows is made only if some top category has children to unfold.
  mCategories->setRootIsDecorated(std::ranges::any_of(mModel->getLibrary().getRoot().children,
                                                      [](auto const& child) { return !child->children.empty(); }));
  mCategories->setCurrentItem(everything);
  applyFilter();
}

void BrowserDialog::applyFilter() {
  if (!mModel) return;
  QTreeWidgetItem const* const item = mCategories->currentItem();
  // The type must be the one listCategories stored, or the variant would yield null and show
  // everything.
  void const* const category = item ? item->data(0, Qt::UserRole).value<void const*>() : nullptr;
  mModel->filter(static_cast<Category const*>(category), mSearch->text());
  mList->scrollToTop();
  int const shown = mModel->rowCount(), all = mModel->getLibrary().getMaterialCount();
  // Shows "40 materials" when none is left out, otherwise "12 of 40 materials".
  mCount->setText(shown == all ? QString("%1 materials").arg(all) : QString("%1 of %2 materials").arg(shown).arg(all));
}

void BrowserDialog::addMaterialMenuAction(String const& label, Function<void(int)> const& callback) {
  // The fixed text is wrapped in a function that ignores the index, because menu labels are asked
  // for by material.
  mActions.push_back({[label](int) { return label; }, callback});
}
Stack<BrowserDialog::MaterialMenuAction> const& BrowserDialog::getMaterialMenuActions() const { return mActions; }

void BrowserDialog::contextMenuEvent(QContextMenuEvent* event) {
  // The event counts from the dialog's corner, indexAt from that of the list's viewport.
  int const material = mList->getMaterial(mList->indexAt(mList->viewport()->mapFrom(this, event->pos())));
  if (material < 0 || mActions.empty()) return;
  auto* const menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  // popup returns at once, so each entry holds copies of the callback and the index rather than
  // references into this call.
  for (MaterialMenuAction const& action : mActions)
    menu->addAction(toQt(action.label(material)), this, [call = action.callback, material] { call(material); });
  menu->popup(event->globalPos());
}

void BrowserDialog::setOnMaterialDoubleClickedCallback(Function<void(int)> const& callback) {
  mOnDoubleClick = callback;
}
void BrowserDialog::setOnMaterialDragStartCallback(Function<void(int)> const& callback) { mOnDragStart = callback; }
void BrowserDialog::setOnPreviewOpendedCallback(Function<void(WindowHandle)> const& callback) {
  mOnPreviewOpened = callback;
}

void BrowserDialog::openBiggerPreview(int index) {
  // Without a model or with an index outside the library nothing happens, so −1 may be passed.
  if (!mModel || index < 0 || index >= mModel->getLibrary().getMaterialCount()) return;
  if (!mPreview) mPreview = std::make_unique<Preview>();
  mPreview->showMaterial(*mModel, index, QRect(mapToGlobal(QPoint()), size()));
  // An open preview has already taken the new picture; the callback is told only when a hidden one
  // appears.
  if (mPreview->isVisible()) return;
  mPreview->show();
  mPreview->raise();
  if (mOnPreviewOpened) mOnPreviewOpened({reinterpret_cast<void*>(mPreview->winId())});
}
void BrowserDialog::closeBiggerPreview() {
  if (mPreview) mPreview->hide();
}
void BrowserDialog::togglePreview(int index) {
  // Asking again for the same material closes the preview, while another material replaces the
  // picture.
  bool const isShown = mPreview && mPreview->isVisible() && mPreview->material == index;
  isShown ? closeBiggerPreview() : openBiggerPreview(index);
}
void BrowserDialog::hideEvent(QHideEvent* event) {
  // The preview is a window without a parent and would otherwise stay behind on the screen.
  closeBiggerPreview();
  QWidget::hideEvent(event);
}

// winId creates a native window if the widget has none yet.
WindowHandle BrowserDialog::getNativeHandle() { return {reinterpret_cast<void*>(winId())}; }

}
