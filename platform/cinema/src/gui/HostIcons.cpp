// The host's own icons. Blue: shapes; green: what makes or changes them; yellow: light; orange: rendering.
#include <algorithm>
#include <iterator>

#include "cinema/CommandData.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/gui/IconDrawing.h"

namespace {

// One icon and the id that it belongs to. Object types, node types, commands and plain numbers
// share this one column, so a new id must differ from all the others, whatever its kind: the
// search cannot tell the kinds apart.
struct IconRow {
  Int32 id;
  // A literal, which lives as long as the program, so the view that GetHostIcon returns stays
  // valid without a copy. Text built at run time would not do here.
  char const* shapes;
};

// Macros and not constants, because the compiler joins only literals that stand side by side: BLUE
// "M 5 24" becomes "#8BE M 5 24". The space at the end belongs to it; without it the colour would
// run into the next letter.
#define BLUE "#8BE "
#define GREEN "#8C8 "
#define YELLOW "#FC6 "
#define ORANGE "#F96 "
// The rows also write these colours out by hand with a fourth digit, such as #8BE3 beside BLUE or
// #DDD4 beside GREY. A change of a macro does not reach those, so they have to be changed along
// with it.
#define GREY "#DDD "
// Centre 16, 16 and radii of 11, so it reaches from 5 to 27. The curve across Osphere starts at 5
// 16 and ends at 27 16 for that reason; with another radius here it would no longer meet the edge.
#define BALL "O 16 16 11 11 "

// A text is a colour followed by shapes, then perhaps further colours with theirs, all parted by
// spaces. A long text may be broken into several literals, but the space at the break must stay in
// one of them. R takes a corner, a size and a last number for the corners: "R 4 6 24 20 2" reaches
// from 4 to 28 and from 6 to 26, so the line from 20 6 to 20 26 in the same row runs from edge to
// edge. Points of lines keep within 2 and 30; only control points of curves go beyond.
constexpr IconRow Rows[] = {
    // shapes
    {Osphere, "#8BE3 " BALL BLUE BALL "M 5 16 Q 16 23 27 16"},
    {Ocube, "#8BE3 M 16 4 L 27 10 L 27 22 L 16 28 L 5 22 L 5 10 Z " BLUE
            "M 16 4 L 27 10 L 27 22 L 16 28 L 5 22 L 5 10 Z M 5 10 L 16 16 L "
            "27 10 M 16 16 L 16 28"},
    {NodeType::Cylinder,
     "#8BE3 M 6 8 L 6 24 Q 16 32 26 24 L 26 8 Z " BLUE "O 16 8 10 4 M 6 8 L 6 24 C 6 29 26 29 26 24 L 26 8"},
    {NodeType::Cone, "#8BE3 M 16 4 L 6 24 Q 16 31 26 24 Z " BLUE "M 6 24 L 16 4 L 26 24 O 16 24 10 4"},
    {NodeType::Torus, "#8BE3 O 16 16 12 8 O 16 15 5 2.5 " BLUE "O 16 16 12 8 O 16 15 5 2.5"},
    {NodeType::Disc, "#8BE3 O 16 17 12 7 " BLUE "O 16 17 12 7 M 16 17 L 27 17"},
    {NodeType::Plane, "#8BE3 M 10 9 L 29 9 L 22 23 L 3 23 Z " BLUE
                      "M 10 9 L 29 9 L 22 23 L 3 23 Z M 6.5 16 L 25.5 16 M 19.5 9 L 12.5 23"},
    {NodeType::Floor,
     "#8BE3 M 2 18 L 30 18 L 30 27 L 2 27 Z " BLUE "M 2 18 L 30 18 M 16 18 L 16 27 M 9 18 L 4 27 M 23 18 L 28 27"},
    {Opolygon, "#8BE3 M 6 25 L 14 6 L 27 18 Z " BLUE "M 6 25 L 14 6 L 27 18 Z O 6 25 1 1 O 14 6 1 1 O 27 18 1 1"},
    {NodeType::Spline, BLUE "M 5 24 C 8 4 20 30 27 8 O 5 24 1 1 O 27 8 1 1"},
    {NodeType::Line, BLUE "M 6 25 L 26 7 O 6 25 1 1 O 26 7 1 1"},
    {NodeType::Hair, BLUE "M 4 27 L 28 27 M 8 27 Q 6 14 11 7 M 14 27 Q 13 13 "
                          "18 5 M 20 27 Q 20 15 25 8"},
    {HostCommand::NewHair, BLUE "M 4 27 L 28 27 M 8 27 Q 6 14 11 7 M 14 27 Q "
                                "13 13 18 5 M 20 27 Q 20 15 25 8"},
    {Onull, GREY "M 16 5 L 16 27 M 5 16 L 27 16 M 9 9 L 23 23 M 23 9 L 9 23"},
    {HostCommand::NewFigure, GREY "O 16 7 3 3 M 16 10 L 16 19 M 8 13 L 24 13 M "
                                  "16 19 L 10 28 M 16 19 L 22 28"},
    // generators, deformers
    {Oinstance, GREEN "R 5 5 14 14 2 M 23 13 L 27 13 L 27 27 L 13 27 L 13 23"},
    {NodeType::Cloner, GREEN "R 4 11 7 7 1 R 13 4 7 7 1 R 13 18 7 7 1 R 22 11 7 7 1"},
    {Oarray, GREEN "O 16 6 3 3 O 25 13 3 3 O 21 24 3 3 O 11 24 3 3 O 7 13 3 3"},
    {Osymmetry, GREEN "M 16 4 L 16 28 M 12 8 L 4 25 L 12 25 Z M 20 8 L 28 25 L 20 25 Z"},
    {Osubdivision, GREEN "R 5 5 22 22 1 O 16 16 8 8"},
    {NodeType::Deformer,
     "#B8E M 8 28 C 8 14 24 18 24 4 M 15 28 C 15 19 29 19 "
     "29 6 M 3 26 C 3 10 17 16 17 4"},
    {NodeType::ExternalReference, GREEN "R 5 9 16 18 2 M 14 18 L 27 5 M 19 5 L 27 5 L 27 13"},
    // scene
    {Ocamera, GREY "R 4 10 16 13 2 M 20 15 L 28 10 L 28 23 L 20 18 O 9 7 3 3 O 16 7 3 3"},
    {12100, GREY "R 4 10 16 13 2 M 20 15 L 28 10 L 28 23 L 20 18 O 9 7 3 3 O 16 7 3 3"},
    {Olight, "#FC64 O 16 13 8 8 " YELLOW "M 12 20 C 4 15 8 5 16 5 C 24 5 28 15 20 20 Z "
             "M 13 24 L 19 24 M 14 28 L 18 28"},
    {Osky, BLUE "M 4 22 C 4 4 28 4 28 22 Z M 9 22 Q 9 10 16 8.5 Q 23 10 23 22"},
    {NodeType::Environment, BLUE "M 5 12 Q 10 8 15 12 Q 20 16 27 12 M 5 19 Q 10 15 15 19 Q 20 23 27 19"},
    {NodeType::Foreground, GREY "R 5 7 22 18 2 #DDD6 R 5 16 22 9 2"},
    {NodeType::Background, GREY "R 5 7 22 18 2 #DDD6 R 5 7 22 9 2"},
    {NodeType::Stage, GREY "M 4 6 L 28 6 M 6 6 Q 12 16 5 26 M 26 6 Q 20 16 27 26 M 4 27 L 28 27"},
    // tags
    {NodeType::TextureTag, "#DDD4 R 6 6 10 10 0 R 16 16 10 10 0 " GREY "R 6 6 20 20 2"},
    {NodeType::PhongTag, "#DDD4 M 16 16 L 27 16 L 27 27 L 16 27 Z " GREY "M 5 27 C 5 14 14 5 27 5"},
    {NodeType::DisplayTag, GREY "M 3 16 Q 16 3 29 16 Q 16 29 3 16 Z O 16 16 4 4"},
    {NodeType::CompositingTag, GREY "R 5 5 15 15 2 R 12 12 15 15 2"},
    {NodeType::UvwTag, GREY "R 5 5 22 22 1 M 12.3 5 L 12.3 27 M 19.6 5 L 19.6 "
                            "27 M 5 12.3 L 27 12.3 M 5 19.6 L 27 19.6"},
    {NodeType::SelectionTag, "#F96A M 16 6 L 26 24 L 6 24 Z " GREY "M 16 6 L 26 24 L 6 24 Z"},
    {NodeType::TargetTag, GREY "O 16 16 9 9 M 16 3 L 16 11 M 16 21 L 16 29 M 3 "
                               "16 L 11 16 M 21 16 L 29 16"},
    {NodeType::SunTag, YELLOW "O 16 16 5 5 M 16 4 L 16 7 M 16 25 L 16 28 M 4 16 L 7 16 M 25 16 L 28 16"},
    {NodeType::NormalTag, GREY "M 4 24 L 28 24 M 16 24 L 16 6 M 12 10 L 16 5 L 20 10"},
    {NodeType::VertexMapTag, GREY "M 6 25 L 14 6 L 27 18 Z #F96F O 14 6 3 3 "
                                  "#FC6F O 27 18 3 3 #8BEF O 6 25 3 3"},
    {NodeType::HairMaterialTag, GREY "M 8 27 Q 6 14 11 7 M 14 27 Q 13 13 18 5 M 20 27 Q 20 15 25 8"},
    // materials, shaders, render settings
    {NodeType::StandardMaterial, "#DDD4 " BALL GREY BALL "M 10 12 Q 12 8 16 8"},
    {HostCommand::NewMaterial, "#DDD4 " BALL GREY BALL "M 16 11 L 16 21 M 11 16 L 21 16"},
    {NodeType::RenderData, ORANGE "R 4 6 24 18 2 M 11 28 L 21 28 M 16 24 L 16 28"},
    {NodeType::VideoPost, ORANGE "M 8 4 L 8 28 M 16 4 L 16 28 M 24 4 L 24 28 "
                                 "#F96F O 8 20 3 3 O 16 10 3 3 O 24 17 3 3"},
    // commands
    {HostCommand::NewDocument, GREY "M 8 4 L 19 4 L 25 10 L 25 28 L 8 28 Z M 19 4 L 19 10 L 25 10"},
    {HostCommand::OpenDocument, GREY "M 4 26 L 4 7 L 12 7 L 15 10 L 26 10 L 26 "
                                     "14 M 4 26 L 9 14 L 30 14 L 25 26 Z"},
    {HostCommand::SaveDocument, GREY "M 5 5 L 23 5 L 27 9 L 27 27 L 5 27 Z M 10 5 L 10 12 L 21 12 L 21 5 "
                                     "M 10 27 L 10 18 L 22 18 L 22 27"},
    {HostCommand::Undo, GREY "M 11 5 L 5 11 L 11 17 M 5 11 L 19 11 C 30 11 30 26 19 26 L 12 26"},
    {HostCommand::Redo, GREY "M 21 5 L 27 11 L 21 17 M 27 11 L 13 11 C 2 11 2 26 13 26 L 20 26"},
    {HostCommand::Copy, GREY "R 5 4 15 18 2 M 24 10 L 27 10 L 27 28 L 12 28 L 12 26"},
    {HostCommand::Paste, GREY "R 6 6 20 22 2 R 11 3 10 6 1"},
    {HostCommand::Delete, GREY "M 6 9 L 26 9 M 12 9 L 12 5 L 20 5 L 20 9 M 8 9 L 10 28 L 22 28 L 24 9"},
    {HostCommand::AssignMaterial, GREY "O 11 11 7 7 M 17 17 L 27 27 M 19 27 L 27 27 L 27 19"},
    {HostCommand::FrameSelected, GREY "M 4 11 L 4 4 L 11 4 M 21 4 L 28 4 L 28 11 M 28 21 L 28 28 L 21 28 M "
                                      "11 28 L 4 28 L 4 21 O 16 16 5 5"},
    {HostCommand::RenderView, "#F964 M 12 10 L 22 16 L 12 22 Z " ORANGE "R 4 5 24 22 2 M 12 10 L 22 16 L 12 22 Z"},
    {HostCommand::RenderToPictureViewer,
     "#F964 M 13 10 L 21 15 L 13 20 Z " ORANGE "R 4 4 24 21 2 M 13 10 L 21 15 L 13 20 Z M 9 28.5 L 23 28.5"},
    {HostCommand::StopRendering, "#F964 R 10 10 12 12 1 " ORANGE "R 4 4 24 24 3 R 10 10 12 12 1"},
    {HostCommand::RenderSettings, ORANGE "M 4 9 L 28 9 M 4 16 L 28 16 M 4 23 L 28 23 #F96F O 20 9 3 3 O 10 "
                                         "16 3 3 O 22 23 3 3"},
    {HostCommand::PictureViewer, GREY "R 4 6 24 20 2 M 4 22 L 12 14 L 18 20 L 22 16 L 28 22 O 21 11 2 2"},
    {HostCommand::SavePicture, GREY "R 4 4 24 17 2 M 4 17 L 12 10 L 19 17 M 16 "
                                    "20 L 16 29 M 12 25 L 16 29 L 20 25"},
    // buttons
    {200000270, GREY "M 9 5 L 9 25 L 14 20 L 18 28 L 21 26.5 L 17 19 L 24 19 Z"},
    {200000271, ORANGE "M 9 5 L 9 25 L 14 20 L 18 28 L 21 26.5 L 17 19 L 24 19 Z"},
    {1019739, GREY "M 5 16 L 27 16 M 19 8 L 27 16 L 19 24"},
    {1019740, GREY "M 27 16 L 5 16 M 13 8 L 5 16 L 13 24"},
    {300000126, GREY "M 27 16 L 5 16 M 13 8 L 5 16 L 13 24"},
    {300000127, GREY "M 5 16 L 27 16 M 19 8 L 27 16 L 19 24"},
    {300000128, GREY "M 16 27 L 16 5 M 8 13 L 16 5 L 24 13"},
    {1019911, GREY "M 4 16 L 16 5 L 28 16 M 8 13 L 8 27 L 24 27 L 24 13"},
    {13563, GREY "M 16 4 L 16 28 M 4 16 L 28 16 M 12 8 L 16 4 L 20 8 M 12 24 L "
                 "16 28 L 20 24 M 8 12 L 4 16 L 8 20 M 24 12 L 28 16 L 24 20"},
    {13564, GREY "O 13 13 8 8 M 19 19 L 28 28 M 13 9 L 13 17 M 9 13 L 17 13"},
    {13565, GREY "M 6 12 C 10 2 26 4 27 16 C 27 29 10 31 6 21 M 5 5 L 6 12 L 13 12"},
    {465001731, GREY "R 4 6 24 20 2 M 20 6 L 20 26 #DDD6 R 20 6 8 20 0"},
    {465001732, GREY "R 4 6 24 20 2 M 20 6 L 20 26"},
};

}  // namespace

// Gives the drawing as text, not as a picture; an id without a row gives an empty view, which the
// caller has to expect.
std::string_view GetHostIcon(Int32 id) {
  // The rows are grouped by subject and not sorted by id, so this goes through them one by one.
  // Should an id stand there twice, the upper row wins and the lower one is never found.
  auto const row = std::ranges::find(Rows, id, &IconRow::id);
  // The end has to be ruled out before the row is read. The other branch makes both sides a
  // string_view, so the length of the literal is counted here, up to its closing null.
  return row != std::end(Rows) ? row->shapes : std::string_view();
}
