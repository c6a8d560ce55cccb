// Nodes of another renderer, Tarv: they only carry the parameters that its documents bring along.
#include "cinema/Registration.h"
#include "cinema/RenderData.h"
#include "cinema/VideoPostData.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;

// clang-format off
constexpr Parameter lightTagParameters[] = {
    // common
    I(1095, 0, "Kind", "0=Omni|1=Spot|2=Infinite|3=Area|4=Parallel|5=Ambient"),
    I(1060, 0, "Unit of the brightness, 0 to 4"), R(1061, 1, "Brightness"), Shader(1071), R(1062, 0.001),
    I(1066, 0, "Colour preset", "Own colour"), C(1067, 1, "Own colour"), Shader(1068, "Shader"),
    B(1097, true, "Seen directly"), R(1111, 1), B(1098, true, "Seen in reflections"), R(1112, 1), B(1110, true),
    B(1080, true), C(1081, 0), Shader(1083), R(1000, 0.051), R(1001, 0), I(1002, 8), I(1003, 500), I(1004, 1000),
    R(1096, 100), I(1069, 0, "Decay"),
    // infinite
    B(1011, true, "Is a sun"), B(1020, false), B(1128, true), B(1019, true, "Adds a sky"), B(2130, false),
    I(1047, 1, "Sky model"), R(1038, 1, "Sky brightness"), B(1027, true, "Sky seen by the camera"),
    B(1028, true, "By normal rays"), B(1029, true, "In reflections"), B(1037, true, "In refractions"),
    R(1012, 3, "Turbidity"), R(1013, 0.35), R(1014, 2), R(1016, 1), C(1129, 1, "Sun colour"), I(1131, 0),
    R(1017, 127), R(1048, 25000), R(1049, 250), R(1015, 1, "Physical sun brightness"),
    R(1026, 0.0375, "Sun brightness"), C(1130, 0.5, 0.5, 0.5), R(1135, 5.739), R(1136, 0), B(1119, false),
    R(1120, 1), R(1121, 1), R(1122, 0), R(1123, 1), R(1124, 0), R(1125, 1), R(1126, 0), R(1127, 1),
    // spot
    R(1045, 0), R(1046, 0), B(1040, false), R(1041, 0), R(1042, 0), R(1043, 0), R(1044, 0),
    // area
    I(1009, 0, "Shape", "0=Rectangle|1=Sphere|2=Dome|3=Mesh"), R(1022, 200, "Width"), R(1023, 200, "Height"),
    R(1024, 100, "Radius"), B(1099, true), B(1010, false, "Hidden from the camera"), I(1005, 8), B(1025, false),
    B(1006, false), B(1007, false, "Emission switch"), I(1008, 0), B(1021, true), R(1104, 0, "Directionality"),
    B(1105, false, "Disc instead of rectangle"), B(1100, false), Shader(1101), I(1102, 512), R(1103, 1),
    L(1200, NodeType::Object, "Mesh of shape 3"), B(1201, false), Shader(1202), I(1203, 256),
    B(1035, false, "Spherical dome"), B(1030, false, "Dome shader on"), Shader(1031, "Dome shader"),
    I(1036, 0, "Dome mapping", "0=Angular|1=Cubic|3=Mirror ball|4=Frontal|7=Cylindrical|8=Shrink wrap"),
    B(1253, false), B(1300, false), C(1301, 0), R(1302, 1000), I(1032, 512), R(1033, 254), R(1034, 381),
    B(1303, true),
};
// Ids count only within one node type: 1100 is a whole number here but a switch in the compositing
// tag. The white-balance choices go by position, so the repeated "By colour" labels at 0, 1 and 3
// must stay, or the default 2 would no longer mean 6500 K. The colour in 1017 goes with those
// entries and is written as eight-bit steps over 255, about 0.78, 0.92 and 1. Shutter time is
// stored as its reciprocal: 200 stands for 1/200 s, or 0.005 s.
constexpr Parameter cameraTagParameters[] = {
    // camera
    B(1099, true, "Physical camera on"), I(1100, 0), R(1002, 1, "Zoom factor"), I(1031, 0), R(1003, 0), R(1009, 0),
    R(1030, 0), R(1016, 1), I(1024, 2, "White balance", "By colour|By colour|6500 K|By colour|7500 K|5500 K|5000 K"),
    C(1017, 199.0 / 255, 235.0 / 255, 1, "White-balance colour"), B(1015, true, "Exposure on"), B(1023, false),
    B(1028, false), I(1027, 1), R(1010, 100, "Film speed"), I(1026, 1), R(1004, 8, "F-number"),
    R(1005, 200, "1 / shutter time"), R(1006, 0.5), R(1007, 0), R(1008, 0),
    // sampling
    B(1013, false), B(1011, true), I(1014, 6), B(1018, true), I(1019, 5), R(1020, 0), R(1021, 1), R(1022, 0),
    R(1204, 0), B(1200, false), I(1201, 512), B(1202, true), Shader(1203),
};
// The defaults describe an object that has no special treatment: every switch in the visibility
// group starts on and every switch in the matte group starts off. A tag whose document stores
// nothing therefore hides the object from nothing and gives it no colour of its own. Changing one
// of these defaults would change the meaning of each document that leaves the value out. The matte
// colour's single number sets all three components, so 0 is black.
constexpr Parameter compositingTagParameters[] = {
    // visibility
    B(1100, true, "Camera"), B(1101, true, "Casts shadows"), B(1550, true), B(1102, true, "Shadow rays"),
    B(1103, true, "Reflections"), B(1104, true, "Refractions"), R(1105, 1),
    // surface
    R(1126, 1), R(1127, 1), R(1128, 1), R(1129, 1),
    // matte
    B(1130, false, "Own colour on"), R(1131, 1), B(1132, false), B(1133, false), C(1134, 0, "Own colour"), R(1135, 1),
    R(1136, 1), R(1137, 1), R(1138, 1),
};
// The one setting kept for the renderer as a whole; the other tables belong to single lights,
// cameras, objects, materials or shaders. The default 0.02 applies where a document brings no
// value of its own.
constexpr Parameter videoPostParameters[] = {
    R(1221, 0.02, "Photographic scale"),
};
// A switch marked Section is a parameter itself and opens the group that follows it. Only diffuse
// layer 1 starts on. The second diffuse layer repeats the first with ids 50 higher, 3001 becoming
// 3051, except for shader 4100, which becomes 4131. The highlight layers repeat one another in the
// same order, but their ids follow no single offset: 3860 in layer 3 corresponds to 3945 in layer
// 4, since 3960 belongs to layer 5. Look each id up here instead of calculating it from another
// layer.
constexpr Parameter advancedMaterialParameters[] = {
    B(2000, true, "Diffuse layer 1").Section(),
    C(3000, 1, "Colour"), R(3001, 0, "Strength"), R(3002, 0, "Shader share"), Shader(4100), I(3009, 0, "Mix mode"),
    C(3004, 1, "Transparency colour"), R(3005, 0, "Transparency"), R(3006, 0), Shader(3007), I(3010, 0),
    B(3011, false), C(3008, 1), R(3012, 0), B(3020, false), B(3021, false), B(3022, false), I(3023, 0), R(3025, 0),
    R(3026, 0), R(3027, 0), I(3028, 0), C(3029, 1), B(3030, false), B(3031, false), B(3032, false), B(3033, false),
    B(3034, false),
    B(2012, false, "Diffuse layer 2").Section(),
    C(3050, 1, "Colour"), R(3051, 0, "Strength"), R(3052, 0, "Shader share"), Shader(4131), I(3059, 0, "Mix mode"),
    C(3054, 1, "Transparency colour"), R(3055, 0, "Transparency"), R(3056, 0), Shader(3057), I(3060, 0),
    B(3061, false), C(3058, 1), R(3062, 0), B(3070, false), B(3071, false), B(3072, false), I(3073, 0), R(3075, 0),
    R(3076, 0), R(3077, 0), I(3078, 0), C(3079, 1), B(3080, false), B(3081, false), B(3082, false), B(3083, false),
    B(3084, false),
    B(2004, false, "Bump").Section(),
    Shader(4109, "Shader"), R(3500, 0, "Strength"), B(3502, false), R(3503, 0), B(3505, false), B(3506, false),
    B(3507, false),
    B(2002, false, "Refraction").Section(),
    C(3300, 1, "Colour"), R(3301, 0, "Strength"), Shader(4104, "Shader"), R(3302, 0, "Shader share"),
    I(3116, 0, "Mix mode"), R(3308, 0, "Refraction index"), Shader(4180, "Index shader"), R(3335, 0), R(3309, 0),
    B(3310, false), I(3311, 0), B(3115, false), I(3319, 0), B(3320, false), C(3321, 1), C(3322, 1),
    B(3323, false, "Dispersion on"), R(3324, 0, "Abbe number"), R(3112, 0, "Glossiness"), I(3114, 0),
    Shader(4106, "Glossiness shader"), R(3113, 0), B(3318, false), B(3325, false), I(3326, 0), I(3327, 0), R(3328, 0),
    R(3329, 0), I(3330, 0),
    B(2008, false, "Volume").Section(),
    R(4001, 1.6, "Refraction index"), C(4011, 0, "Scatter colour"), C(4000, 0.95, 0.95, 0.95, "Colour"),
    Shader(4013, "Shader"), R(4002, 0.1, "Strength"), R(4010, 0),
    B(2014, false, "Subsurface").Section(),
    R(4059, 1, "Strength"), R(4058, 1.5), I(4066, 0), B(4068, false), R(4070, 0.001), R(4069, 16), R(4060, -1),
    R(4067, 0), I(4090, 0), B(4071, false), R(4072, 0.1), C(4073, 0), C(4074, 1), C(4051, 1, "Colour"),
    Shader(4157, "Shader"), I(4075, 0), C(4053, 235.0 / 255, 133.0 / 255, 45.0 / 255, "Scatter colour"),
    Shader(4159, "Scatter shader"), I(4054, 100, "Radius"), Shader(4160, "Radius shader"), R(4064, 0), I(4050, 1),
    I(4061, 8), R(4065, 5), B(4055, true), B(4056, true), B(4057, false), R(4062, 4), R(4063, 1.2),
    B(2001, false, "Luminance").Section(),
    C(3200, 1, "Colour"), R(3201, 1, "Strength"), Shader(4102, "Shader"), R(3207, 1), C(3203, 1), R(3204, 1),
    Shader(4103), B(3208, false), B(3206, true), B(3209, true), B(3210, true), B(3235, false), B(3211, false),
    B(2009, false, "Weight").Section(),
    Shader(4122, "Opacity shader"), R(3102, 1, "Its share"), B(3107, false), B(3108, false),
    B(2005, false, "Highlight layer 1").Section(),
    I(3600, 0, "Mode"), C(3601, 1, "Colour"), R(3602, 0, "Strength"), Shader(4110, "Shader"), I(3625, 0, "Mix mode"),
    R(3603, 0, "Shader share"), C(3605, 1), R(3606, 0), Shader(4111), I(3626, 0), R(3607, 0), B(3641, false),
    R(3619, 1.6, "Refraction index"), Shader(4175), R(3685, 0), C(3621, 1), Shader(4147), B(3647, false), C(3622, 1),
    Shader(4148), B(3648, false), B(3618, false, "Fresnel on"), B(3670, false), B(3680, false), R(3609, 0),
    Shader(4112), R(3610, 0), B(3642, false), R(3611, 0, "Glossiness"), Shader(4113, "Its shader"), R(3612, 0),
    B(3643, false), B(3640, false), I(3649, 0), B(3615, false), R(3646, 0), R(3613, 0), I(3660, 0), R(3661, 0),
    R(3662, 0), I(3650, 0), I(3671, 0), C(3663, 1), B(3664, false), I(3665, 0), I(3666, 0), R(3667, 0), R(3668, 0),
    I(3669, 0), R(3616, 0), Shader(4133), B(3644, false), R(3617, 0), I(3624, 0, "Axis"), Shader(4134),
    B(3645, false),
    B(2006, false, "Highlight layer 2").Section(),
    I(3700, 0, "Mode"), C(3701, 1, "Colour"), R(3702, 0, "Strength"), Shader(4114, "Shader"), I(3725, 0, "Mix mode"),
    R(3703, 0, "Shader share"), C(3705, 1), R(3706, 0), Shader(4115), I(3726, 0), R(3707, 0), B(3728, false),
    R(3719, 1.6, "Refraction index"), Shader(4176), R(3785, 0), C(3721, 1), Shader(4149), B(3734, false), C(3722, 1),
    Shader(4150), B(3735, false), B(3718, false, "Fresnel on"), B(3770, false), B(3780, false), R(3709, 0),
    Shader(4116), R(3710, 0), B(3729, false), R(3711, 0, "Glossiness"), Shader(4117, "Its shader"), R(3712, 0),
    B(3730, false), B(3727, false), I(3736, 0), B(3715, false), R(3733, 0), R(3713, 0), I(3760, 0), R(3761, 0),
    R(3762, 0), I(3750, 0), I(3771, 0), C(3763, 1), B(3764, false), I(3765, 0), I(3766, 0), R(3767, 0), R(3768, 0),
    I(3769, 0), R(3716, 0), Shader(4135), B(3731, false), R(3717, 0), I(3724, 0, "Axis"), Shader(4136),
    B(3732, false),
    B(2007, false, "Highlight layer 3").Section(),
    I(3800, 0, "Mode"), C(3801, 1, "Colour"), R(3802, 0, "Strength"), Shader(4118, "Shader"), I(3825, 0, "Mix mode"),
    R(3803, 0, "Shader share"), C(3805, 1), R(3806, 0), Shader(4119), I(3826, 0), R(3807, 0), B(3828, false),
    R(3819, 1.6, "Refraction index"), Shader(4177), R(3885, 0), C(3821, 1), Shader(4151), B(3834, false), C(3822, 1),
    Shader(4152), B(3835, false), B(3818, false, "Fresnel on"), B(3870, false), B(3880, false), R(3809, 0),
    Shader(4120), R(3810, 0), B(3829, false), R(3811, 0, "Glossiness"), Shader(4121, "Its shader"), R(3812, 0),
    B(3830, false), B(3827, false), I(3836, 0), B(3815, false), R(3833, 0), R(3813, 0), I(3860, 0), R(3861, 0),
    R(3862, 0), I(3850, 0), I(3871, 0), C(3863, 1), B(3864, false), I(3865, 0), I(3866, 0), R(3867, 0), R(3868, 0),
    I(3869, 0), R(3816, 0), Shader(4137), B(3831, false), R(3817, 0), I(3824, 0, "Axis"), Shader(4138),
    B(3832, false),
    B(2010, false, "Highlight layer 4").Section(),
    I(3900, 0, "Mode"), C(3901, 1, "Colour"), R(3902, 0, "Strength"), Shader(4123, "Shader"), I(3925, 0, "Mix mode"),
    R(3903, 0, "Shader share"), C(3905, 1), R(3906, 0), Shader(4124), I(3926, 0), R(3907, 0), B(3928, false),
    R(3919, 1.6, "Refraction index"), Shader(4178), R(4525, 0), C(3921, 1), Shader(4153), B(3934, false), C(3922, 1),
    Shader(4154), B(3935, false), B(3918, false, "Fresnel on"), B(4506, false), B(4520, false), R(3909, 0),
    Shader(4125), R(3910, 0), B(3929, false), R(3911, 0, "Glossiness"), Shader(4126, "Its shader"), R(3912, 0),
    B(3930, false), B(3927, false), I(3936, 0), B(3915, false), R(3933, 0), R(3913, 0), I(3945, 0), R(3946, 0),
    R(3947, 0), I(3940, 0), I(4507, 0), C(3948, 1), B(4500, false), I(4501, 0), I(4502, 0), R(4503, 0), R(4504, 0),
    I(4505, 0), R(3916, 0), Shader(4139), B(3931, false), R(3917, 0), I(3924, 0, "Axis"), Shader(4140),
    B(3932, false),
    B(2011, false, "Highlight layer 5").Section(),
    I(3950, 0, "Mode"), C(3951, 1, "Colour"), R(3952, 0, "Strength"), Shader(4127, "Shader"), I(3975, 0, "Mix mode"),
    R(3953, 0, "Shader share"), C(3955, 1), R(3956, 0), Shader(4128), I(3976, 0), R(3957, 0), B(3978, false),
    R(3969, 1.6, "Refraction index"), Shader(4179), R(4625, 0), C(3971, 1), Shader(4155), B(3984, false), C(3972, 1),
    Shader(4156), B(3985, false), B(3968, false, "Fresnel on"), B(4606, false), B(4620, false), R(3959, 0),
    Shader(4129), R(3960, 0), B(3979, false), R(3961, 0, "Glossiness"), Shader(4130, "Its shader"), R(3962, 0),
    B(3980, false), B(3977, false), I(3986, 0), B(3965, false), R(3983, 0), R(3963, 0), I(3995, 0), R(3996, 0),
    R(3997, 0), I(3990, 0), I(4607, 0), C(3998, 1), B(4600, false), I(4601, 0), I(4602, 0), R(4603, 0), R(4604, 0),
    I(4605, 0), R(3966, 0), Shader(4141), B(3981, false), R(3967, 0), I(3974, 0, "Axis"), Shader(4142),
    B(3982, false),
};
// Both the main switch and the height start at nothing, so a fresh material displaces nothing. The
// water level has a switch of its own because 0 is a possible level and cannot also stand for
// "off". The ids do not follow the order of the table, 1013 coming before 1012 and 1002, so an
// entry's place says nothing about its id.
constexpr Parameter displacementMaterialParameters[] = {
    B(1013, false, "On"),
    Shader(1012, "Shader"), I(1014, 0), I(1030, 0), R(1002, 0, "Height"), R(1003, 0),
    B(1019, false, "Water level on"), R(1020, 0, "Water level"), I(1043, 0), I(1044, 0), B(1041, false),
    B(1000, false), B(1004, false), R(1010, 0), I(1005, 0), B(1100, false), B(1101, false), B(1042, false),
    B(1011, false), I(1040, 0), B(1120, false), B(1045, false), R(1046, 0), R(1047, 0),
};
// The two sides are links to other materials, limited to nodes of the material type, so this node
// holds no surface settings of its own beyond the translucency between them. The translucency
// colour starts white but its strength starts at 0. A document may leave either link empty.
constexpr Parameter twoSidedMaterialParameters[] = {
    L(2100, NodeType::Material, "Front material"), L(2101, NodeType::Material, "Back material"),
    C(2102, 1, "Translucency colour"), Shader(2104, "Its shader"), R(2103, 0, "Strength"), I(2106, 0, "Mix mode"),
    R(2105, 0),
};
// Headings carry small numbers, 1 to 7, well clear of the parameter ids, which begin at 2091.
// Reflection, refraction and emission start black with strength 1, so it is the colour that keeps
// them silent; the advanced material mostly does the reverse, with white colours and a strength of
// 0. Defaults cannot be carried from one table to the other for that reason. Nor can ids: 2106 is
// the reflection colour here and the mix mode in the two-sided material. The diffuse grey 128 /
// 255 is about 0.502, slightly above one half.
constexpr Parameter standardMaterialParameters[] = {
    Heading(1, "Diffuse"),
    C(2091, 128.0 / 255, 128.0 / 255, 128.0 / 255, "Colour"), Shader(2092, "Shader"), R(2093, 0, "Strength"),
    R(2094, 1, "Opacity"), Shader(2096, "Opacity shader"), R(2097, 1, "Its strength"), R(2098, 1), Shader(2099),
    R(2100, 1),
    Heading(2, "Reflection"),
    C(2106, 0, "Colour"), Shader(2107, "Shader"), R(2108, 1, "Strength"), B(2109, true, "Glossiness on"),
    R(2113, 1, "Glossiness"), Shader(2114, "Glossiness shader"), R(2112, 1), R(2110, 1), Shader(2111),
    B(2116, true, "Fresnel on"), B(2117, true), R(2118, 1.6, "Refraction index"), Shader(2119, "Index shader"),
    R(2120, 1),
    Heading(3, "Refraction"),
    C(2141, 0, "Colour"), Shader(2142, "Shader"), R(2143, 1, "Strength"), R(2144, 1, "Glossiness"),
    Shader(2145, "Glossiness shader"), R(2146, 1), R(2147, 1.6, "Refraction index"), Shader(2148, "Index shader"),
    R(2149, 1),
    B(2150, false), R(2151, 50),
    Heading(4, "Translucency"),
    I(2181, 0, "Kind"), R(2186, 0), R(2187, 0.5), R(2188, 1000), C(2189, 1, "Colour"), Shader(2190, "Shader"),
    R(2191, 1), R(2192, 1),
    Heading(5, "Emission"),
    C(2196, 0, "Colour"), Shader(2197, "Shader"), R(2198, 1, "Strength"), B(2199, true), R(2200, 1),
    Heading(6, "Reflection model"),
    I(2301, 4), B(2310, false), R(2311, 2), Shader(2312), R(2313, 1), R(2314, 0), Shader(2315), R(2316, 1),
    R(2317, 0), Shader(2318), R(2319, 1), I(2320, 2),
    Heading(7, "Bump"),
    R(3505, 1, "Strength"), I(3510, 0, "Kind"), Shader(3501, "Shader"), R(3502, 1), B(3507, false), B(3506, true),
    R(3508, 1), Shader(3503), R(3504, 1), B(3520, false), B(3521, false), B(3522, false),
};
// One node type stands for several shaders: Kind tells which of them it is, and the settings of
// all groups are present at the same time. Kind's numbers have gaps, so its choices spell them
// out, and they are unrelated to the heading numbers: Checker is kind 47 under heading 1. Layered,
// kind 40, has no group here. The colour space, by contrast, counts by position, and its default 1
// means "As the file". In the falloff, axis 0 is Z, not X, and the colour at 1 is listed before
// the colour at 0.
constexpr Parameter powerShaderParameters[] = {
    I(1000, 0, "Kind", "0=None|7=Colour Correction|10=Bitmap|27=Falloff|40=Layered|47=Checker"),
    Heading(1, "Checker"),
    C(245515359, 1, "First colour"), C(245515360, 1, "Second colour"),
    Heading(2, "Colour correction"),
    R(76800066, 0, "Brightness"), R(76800065, 0, "Saturation in percent"), R(76800064, 0, "Hue"),
    R(76800063, 0, "Contrast"), R(76800062, 0, "Exponent"), C(76800061, 1, "Colour without input"),
    Shader(76821548, "Input"),
    Heading(3, "Bitmap"),
    P(4999, Parameter::File, "File"), R(107820122, 0, "Exposure"), B(107820121, false, "Filtered"),
    B(107820120, false), B(107820119, false), B(107820118, false), R(107820117, 0, "Brightness in percent"),
    R(107820116, 1), R(107820115, 0, "Saturation in percent"), R(107820114, 0, "Hue"), I(89981966, 1),
    R(89981967, 1, "Blur"), I(89981968, 1, "Colour space", "Linear|As the file|Gamma 2.2"), R(89981969, 1, "Exponent"),
    B(89981971, false), I(89981972, 0),
    Heading(4, "Falloff"),
    R(223109436, 0.5), Shader(223193712), B(223109435, false), R(223109432, 100), R(223109431, 0),
    B(223109430, false), R(223109429, 1.6), I(223109428, 0, "Axis", "0=Z|1=X|2=Y"), I(223109427, 0),
    C(223109426, 0, "Colour at 1"), Shader(223192712), C(223109425, 1, "Colour at 0"), Shader(223192612),
};
// The file has the id 4999 as in the power shader, and the colour space offers the same three
// choices with the same default, but the remaining ids differ, so the two tables cannot share code
// that reads by id. Correction has a switch of its own, 9001, which starts off. The four numbers
// from 2000 to 2003 start at 0, 1, 2 and 3; giving them one common default would change what a
// document without them means. Brightness rests at 0, contrast at 1.
constexpr Parameter bitmapShaderParameters[] = {
    // bitmap
    P(4999, Parameter::File, "File"), R(13013, 0, "Exposure"), R(13014, 1), I(13006, 0), R(13001, 1, "Blur"),
    I(13002, 1, "Colour space", "Linear|As the file|Gamma 2.2"), R(13003, 1, "Exponent"), B(13005, false),
    B(13008, true), B(13009, false),
    I(13010, 0), I(13011, 0), B(13012, true),
    // correction
    B(9001, false, "On"), I(2000, 0), I(2001, 1), I(2002, 2), I(2003, 3), R(3000, 0, "Hue"), R(3001, 0, "Saturation"),
    C(3002, 0), R(3003, 0), R(3004, 0, "Brightness"), R(3005, 1, "Contrast"),
};
// clang-format on

class ForeignRendererData : public VideoPostData {
 public:
  // Answers yes for its own type id alone, so a document whose render settings name this engine
  // finds its video post here, and no other engine is claimed. Nothing else is overridden:
  // whatever else the host asks is answered by VideoPostData.
  Bool RenderEngineCheck(BaseVideoPost*, Int32 id) override { return id == NodeType::TarvVideoPost; }
};
}

// Makes the ten types known to the host, so that a document using them can be loaded with its
// values in place. The base decides the family: three tags, one video post, four materials and two
// shaders. Only the video post brings an alloc function, since it alone has behaviour; the others
// consist of their table. Both shaders are registered with the Hidden flag.
void RegisterForeignNodes() {
  // The designated initialisers must name the members in the order HostNode declares them, so info
  // goes between name and parameters; members left out keep their defaults. A new foreign node
  // needs its parameter table above and one entry here, and the loop below then picks it up.
  HostNode const nodes[] = {
      {.type = NodeType::TarvLightTag, .base = NodeType::Tag, .name = "Tarv Light", .parameters = lightTagParameters},
      {.type = NodeType::TarvCameraTag,
       .base = NodeType::Tag,
       .name = "Tarv Camera",
       .parameters = cameraTagParameters},
      {.type = NodeType::TarvCompositingTag,
       .base = NodeType::Tag,
       .name = "Tarv Compositing",
       .parameters = compositingTagParameters},
      {.type = NodeType::TarvVideoPost,
       .base = NodeType::VideoPost,
       .name = "Tarv Renderer",
       .parameters = videoPostParameters,
       .alloc = Make<ForeignRendererData>},
      {.type = NodeType::TarvAdvancedMaterial,
       .base = NodeType::Material,
       .name = "Tarv Advanced Material",
       .parameters = advancedMaterialParameters},
      {.type = NodeType::TarvDisplacementMaterial,
       .base = NodeType::Material,
       .name = "Tarv Displacement Material",
       .parameters = displacementMaterialParameters},
      {.type = NodeType::TarvTwoSidedMaterial,
       .base = NodeType::Material,
       .name = "Tarv Two-Sided Material",
       .parameters = twoSidedMaterialParameters},
      {.type = NodeType::TarvStandardMaterial,
       .base = NodeType::Material,
       .name = "Tarv Material",
       .parameters = standardMaterialParameters},
      {.type = NodeType::TarvPowerShader,
       .base = NodeType::Shader,
       .name = "Tarv Power Shader",
       .info = PluginInfo::Hidden,
       .parameters = powerShaderParameters},
      {.type = NodeType::TarvBitmapShader,
       .base = NodeType::Shader,
       .name = "Tarv Bitmap",
       .info = PluginInfo::Hidden,
       .parameters = bitmapShaderParameters},
  };
  // The array ends with this function, so registration must take what it needs from each entry
  // during the call. The parameter tables have static storage and outlast it.
  for (HostNode const& node : nodes) RegisterHostNode(node);
}
