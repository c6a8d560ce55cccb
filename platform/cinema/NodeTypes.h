/*
 * Names the numbers by which node types are registered, looked up and compared. The family ids
 * serve as the base of a type's record, and GroupOfFamily picks a parameter group by them. An id
 * belongs to whoever registers it first, so two types must not share a number.
 */
#pragma once

#include "cinema/Types.h"

// Registering, finding and listing types call this first, so a lookup works even if it is the
// first thing to happen.
void RegisterHostNodeTypes();  // the types below; once only, whoever calls it

constexpr Int32 Opolygon = 5100, Olight = 5102, Ocamera = 5103, Osky = 5105, Oinstance = 5126, Onull = 5140,
                Osymmetry = 5142, Oarray = 5150;
constexpr Int32 Ocube = 5159, Osphere = 5160, Osubdivision = 1007455;
namespace NodeType {
// families
constexpr Int32 ListNode = 110050, Document = 110059, Object = 5155, Tag = 5694, Material = 5702, Shader = 5707;
// GroupOfFamily puts RenderData and VideoPost into one group, 806; the other ids here get its
// default.
constexpr Int32 RenderData = 9000001, VideoPost = 9000002, SceneHook = 9000003, Layer = 9000004, View = 9000005,
                MultipassEntry = 300001048;
// objects
constexpr Int32 Floor = 5104, Environment = 5106, Foreground = 5121, Background = 5122, Stage = 5136, Line = 5137,
                Disc = 5164, Plane = 5168, Cylinder = 5170;
// PictureViewer.cpp takes 9000110 to 9000112 for nodes of its own, so a new id in this range has
// to avoid those as well.
constexpr Int32 Spline = 9000010, Deformer = 9000011, Hair = 1017305, Cloner = 1018544, ExternalReference = 1025766,
                Torus = 9000012, Cone = 9000013;
// tags
constexpr Int32 PointData = 5600, PolygonData = 5604, SegmentData = 5672, PhongTag = 5612, DisplayTag = 5613,
                TextureTag = 5616, CompositingTag = 5637, UvwTag = 5671;
constexpr Int32 SelectionTag = 5673, TargetTag = 5676, SunTag = 5678, NormalTag = 5711, VertexMapTag = 9000021,
                TransientTag = 9000022, HairMaterialTag = 1017729;
// materials, shaders
constexpr Int32 StandardMaterial = 5703, HairMaterial = 1017730;
constexpr Int32 CheckerboardShader = 5800, ColourShader = 5832, BitmapShader = 5833, FalloffShader = 1011101,
                FresnelShader = 1011103, NormalDirectionShader = 1011107;
constexpr Int32 FusionShader = 1011109, GradientShader = 1011112, ProjectorShader = 1011115, NoiseShader = 1011116,
                LayerShader = 1011123, FilterShader = 1011128;
constexpr Int32 VertexMapShader = 1011137, VariationShader = 1033825;
// render settings, hooks
constexpr Int32 HairVideoPost = 1017325, SceneNodesHook = 1054188;
// nodes of other plug-ins
constexpr Int32 TarvLightTag = 1020441, TarvCameraTag = 1020898, TarvCompositingTag = 1021738, TarvVideoPost = 1019782,
                TarvAdvancedMaterial = 1020295;
constexpr Int32 TarvDisplacementMaterial = 1022593, TarvTwoSidedMaterial = 1022115, TarvStandardMaterial = 1038954,
                TarvPowerShader = 1026701, TarvBitmapShader = 1037364;
}
