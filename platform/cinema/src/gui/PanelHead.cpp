/*
 * Builds the strip with picture, name field and type that stands at the top of a panel. The
 * constructor lays it out once around a name field made by the caller; Show then fills in picture
 * and type for the nodes, and may be called again whenever they change.
 */
#include "cinema/src/gui/PanelHead.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>

#include "cinema/AtomArray.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/Icons.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NodePictures.h"
#include "cinema/src/gui/ToQt.h"

PanelHead::PanelHead(QWidget& name)
    : widget(new QWidget), mName(name), mPicture(new QLabel), mType(Look::MakeLabel({})) {
  widget->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
  auto* const line = new QHBoxLayout(widget);
  line->setContentsMargins(0, 0, 0, Look::Scaled(6));
  line->setSpacing(Look::Scaled(8));
  mPicture->setFixedSize(Look::Scaled(Look::HeadPicture), Look::Scaled(Look::HeadPicture));
  mPicture->setAlignment(Qt::AlignCenter);
  line->addWidget(mPicture);

  auto* const texts = new QVBoxLayout;
  texts->setSpacing(Look::Scaled(6));
  texts->addStretch();
  texts->addWidget(&name);
  texts->addWidget(mType);
  texts->addStretch();
  // Now the name field and the type become children of widget, and they get all the width beside
  // the picture.
  line->addLayout(texts, 1);
  QPalette pale = mType->palette();
  pale.setColor(QPalette::WindowText, pale.color(QPalette::PlaceholderText));
  mType->setPalette(pale);
}

void PanelHead::Show(AtomArray const& nodes) {
  // There must be at least one node: the first is used without a check.
  auto* const first = static_cast<BaseList2D*>(nodes.At(0));
  Bool isOneType = true;
  for (Int32 i = 1; i < nodes.GetCount(); ++i) isOneType &= nodes.At(i)->GetType() == first->GetType();
  QString type = isOneType ? ToQt(first->GetTypeName()) : QString("various types");
  // Who has no name is called by the type.
  if (auto* const edit = qobject_cast<QLineEdit*>(&mName); edit && nodes.GetCount() == 1)
    edit->setPlaceholderText(type);
  // After the placeholder, which takes the bare type. Three nodes of different types give "3 ×
  // various types".
  if (nodes.GetCount() > 1) type = QString::number(nodes.GetCount()) + " × " + type;
  mType->setText(type);
  mPicture->setPixmap(PictureOf(*first, Look::Scaled(Look::HeadPicture)));
}
