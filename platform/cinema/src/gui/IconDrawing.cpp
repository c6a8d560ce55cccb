/*
 * Turns the text of an icon into a picture, and a text file of many icons into PNG files beside
 * it. An IconPainter goes through the words once, from front to back: letters gather shapes in one
 * path, which is painted when a colour or a T follows, or at the end. Each shape takes its numbers
 * from the same stream of words, so one number too few shifts all that comes after it.
 * DrawIconFile collects the icons of the whole file first and then sends each through DrawIcon.
 */
#include "cinema/src/gui/IconDrawing.h"

#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <regex>
#include <vector>

namespace {

class IconPainter {
 public:
  IconPainter(QImage& image, std::string_view shapes) : mPainter(&image), mRest(shapes) {
    mPainter.setRenderHint(QPainter::Antialiasing);
  }

  void Run() {
    for (std::string_view word = Next(); !word.empty(); word = Next()) {
      if (word[0] == '#') {
        // What is gathered so far still belongs to the old colour and has to be painted before
        // that changes.
        Finish();
        SetColour(word.substr(1));
        continue;
      }
      switch (word[0]) {
        case 'M':
          mPath.moveTo(Point());
          break;
        case 'L':
          mPath.lineTo(Point());
          break;
        case 'Q': {
          // Read into a variable first, because C++ does not fix the order in which the arguments
          // of a call are evaluated.
          QPointF const bend = Point();
          mPath.quadTo(bend, Point());
          break;
        }
        case 'C': {
          QPointF const first = Point(), second = Point();
          mPath.cubicTo(first, second, Point());
          break;
        }
        case 'Z':
          mPath.closeSubpath();
          break;
        case 'O': {
          QPointF const centre = Point(), radius = Point();
          mPath.addEllipse(centre, radius.x(), radius.y());
          break;
        }
        case 'R': {
          QPointF const corner = Point(), size = Point();
          double const round = Number();
          mPath.addRoundedRect(QRectF(corner, QSizeF(size.x(), size.y())), round, round);
          break;
        }
        case 'T':
          Finish();
          // Each T counts from the origin, not from the last one: "T 32 0" and later "T 64 0" end
          // at 64, not 96.
          mPainter.resetTransform();
          mPainter.translate(Point());
          break;
      }
    }
    Finish();
  }

 private:
  std::string_view Next() {
    // With nothing left both positions become the size, and the empty word ends Run. From "M 4 6"
    // it takes "M" and leaves " 4 6".
    std::size_t const start = std::min(mRest.find_first_not_of(" \n"), mRest.size());
    std::size_t const end = std::min(mRest.find_first_of(" \n", start), mRest.size());
    std::string_view const word = mRest.substr(start, end - start);
    mRest.remove_prefix(end);
    return word;
  }
  double Number() {
    std::string_view const word = Next();
    double value = 0;
    // Independent of the locale; a word that is no number, or none at all, leaves 0.
    std::from_chars(word.data(), word.data() + word.size(), value);
    return value;
  }
  QPointF Point() {
    double const x = Number();
    return {x, Number()};
  }
  void SetColour(std::string_view digits) {
    auto const part = [&](std::size_t i) {
      int value = 0;
      std::from_chars(digits.data() + i, digits.data() + i + 1, value, 16);
      // Spreads one hex digit over a byte: 8 becomes 136 and F becomes 255. So 8BF4 is 136, 187,
      // 255 with an alpha of 68.
      return value * 17;
    };
    mIsFilled = digits.size() > 3;
    mColour = QColor(part(0), part(1), part(2), mIsFilled ? part(3) : 255);
  }
  void Finish() {
    constexpr double Width = 2;
    // Qt fills a path by the odd-even rule, so a shape inside another of the same colour leaves a
    // hole.
    if (mIsFilled)
      mPainter.fillPath(mPath, mColour);
    else
      mPainter.strokePath(mPath, QPen(mColour, Width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    mPath = {};
  }

  QPainter mPainter;
  std::string_view mRest;
  QPainterPath mPath;
  QColor mColour{0xDD, 0xDD, 0xDD};
  bool mIsFilled = false;
};

}  // namespace

QImage DrawIcon(std::string_view shapes, int width, int height) {
  QImage image(width, height, QImage::Format_ARGB32);
  image.fill(Qt::transparent);
  // The temporary ends with this statement, so its painter has left the image before that is
  // returned.
  IconPainter(image, shapes).Run();
  return image;
}

Bool DrawIconFile(std::string const& file) {
  struct Icon {
    std::string name, shapes;
    int width;
  };
  std::vector<Icon> icons;
  std::ifstream stream(file);
  for (std::string line; std::getline(stream, line);) {
    static std::regex const start("([a-z_]+)( ([0-9]+))?: ([#MORT].*)");
    std::smatch found;
    // "play 64: M 4 4" gives the name play, a width of 64 and the shapes from M on. Lines that
    // continue keep their indentation, which separates their first word from the last one before.
    if (std::regex_match(line, found, start))
      icons.push_back({found[1], found[4], found[3].matched ? std::stoi(found[3]) : 32});
    else if (!icons.empty() && line.starts_with("  "))
      icons.back().shapes += line;
  }

  Bool isDone = !icons.empty();
  for (Icon const& icon : icons) {
    auto const image = std::filesystem::path(file).replace_filename(icon.name + ".png");
    // A failure does not stop the loop; the other icons are still written. A file without icons
    // gives false as well.
    isDone &= DrawIcon(icon.shapes, icon.width).save(QString::fromStdString(image));
  }
  return isDone;
}
