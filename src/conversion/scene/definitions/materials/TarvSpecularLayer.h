/*
 * Describes one specular layer as a section whose parameter numbers are computed when it is built,
 * since the five layers repeat the same parameters at different places. The constructor takes the
 * switch, the first parameter number, the first texture number and a table. It derives the named
 * fields by fixed offsets and passes the table on to Carried. The tables are written out in full
 * because their numbers follow no single offset across the layers. They list the same 47
 * parameters in the same order, so equal positions correspond.
 */
#pragma once

#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Materials::Tarv {

// How a texture goes with the colour below it; the others show the texture alone.
enum class TextureMixMode : Int32 { Add = 4, Subtract = 5, Multiply = 6 };

// What no conversion reads of the specular layers.
constexpr Row SPECULAR_1[] = {
    Whole(3600, 0),      Grey(3605, 1),       Real(3606, 0),       Linked(4111),        Whole(3626, 0),
    Real(3607, 0),       Switch(3641, false), Linked(4175),        Real(3685, 0),       Grey(3621, 1),
    Linked(4147),        Switch(3647, false), Grey(3622, 1),       Linked(4148),        Switch(3648, false),
    Switch(3670, false), Switch(3680, false), Real(3609, 0),       Linked(4112),        Real(3610, 0),
    Switch(3642, false), Real(3612, 0),       Switch(3643, false), Switch(3640, false), Whole(3649, 0),
    Switch(3615, false), Real(3646, 0),       Real(3613, 0),       Whole(3660, 0),      Real(3661, 0),
    Real(3662, 0),       Whole(3650, 0),      Whole(3671, 0),      Grey(3663, 1),       Switch(3664, false),
    Whole(3665, 0),      Whole(3666, 0),      Real(3667, 0),       Real(3668, 0),       Whole(3669, 0),
    Real(3616, 0),       Linked(4133),        Switch(3644, false), Real(3617, 0),       Whole(3624, 0),
    Linked(4134),        Switch(3645, false)};
// Not simply the first table plus 100: the block 3640 to 3649 there is 3727 to 3736 here. The
// switch 3641, for instance, corresponds to 3728. Most of the other numbers below 4000 do move by
// 100, such as 3605 to 3705.
constexpr Row SPECULAR_2[] = {
    Whole(3700, 0),      Grey(3705, 1),       Real(3706, 0),       Linked(4115),        Whole(3726, 0),
    Real(3707, 0),       Switch(3728, false), Linked(4176),        Real(3785, 0),       Grey(3721, 1),
    Linked(4149),        Switch(3734, false), Grey(3722, 1),       Linked(4150),        Switch(3735, false),
    Switch(3770, false), Switch(3780, false), Real(3709, 0),       Linked(4116),        Real(3710, 0),
    Switch(3729, false), Real(3712, 0),       Switch(3730, false), Switch(3727, false), Whole(3736, 0),
    Switch(3715, false), Real(3733, 0),       Real(3713, 0),       Whole(3760, 0),      Real(3761, 0),
    Real(3762, 0),       Whole(3750, 0),      Whole(3771, 0),      Grey(3763, 1),       Switch(3764, false),
    Whole(3765, 0),      Whole(3766, 0),      Real(3767, 0),       Real(3768, 0),       Whole(3769, 0),
    Real(3716, 0),       Linked(4135),        Switch(3731, false), Real(3717, 0),       Whole(3724, 0),
    Linked(4136),        Switch(3732, false)};
// The numbers below 4000 are those of the second table plus 100. The linked ones move by 4, 2 or
// 1: 4115 becomes 4119, 4149 becomes 4151 and 4176 becomes 4177.
constexpr Row SPECULAR_3[] = {
    Whole(3800, 0),      Grey(3805, 1),       Real(3806, 0),       Linked(4119),        Whole(3826, 0),
    Real(3807, 0),       Switch(3828, false), Linked(4177),        Real(3885, 0),       Grey(3821, 1),
    Linked(4151),        Switch(3834, false), Grey(3822, 1),       Linked(4152),        Switch(3835, false),
    Switch(3870, false), Switch(3880, false), Real(3809, 0),       Linked(4120),        Real(3810, 0),
    Switch(3829, false), Real(3812, 0),       Switch(3830, false), Switch(3827, false), Whole(3836, 0),
    Switch(3815, false), Real(3833, 0),       Real(3813, 0),       Whole(3860, 0),      Real(3861, 0),
    Real(3862, 0),       Whole(3850, 0),      Whole(3871, 0),      Grey(3863, 1),       Switch(3864, false),
    Whole(3865, 0),      Whole(3866, 0),      Real(3867, 0),       Real(3868, 0),       Whole(3869, 0),
    Real(3816, 0),       Linked(4137),        Switch(3831, false), Real(3817, 0),       Whole(3824, 0),
    Linked(4138),        Switch(3832, false)};
// Offsets up to 36 match the third table. Higher ones would run into the fifth layer at 3950, so
// they are placed elsewhere: 3860 corresponds to 3945, 3850 to 3940, 3864 to 4500 and 3885 to
// 4525.
constexpr Row SPECULAR_4[] = {
    Whole(3900, 0),      Grey(3905, 1),       Real(3906, 0),       Linked(4124),        Whole(3926, 0),
    Real(3907, 0),       Switch(3928, false), Linked(4178),        Real(4525, 0),       Grey(3921, 1),
    Linked(4153),        Switch(3934, false), Grey(3922, 1),       Linked(4154),        Switch(3935, false),
    Switch(4506, false), Switch(4520, false), Real(3909, 0),       Linked(4125),        Real(3910, 0),
    Switch(3929, false), Real(3912, 0),       Switch(3930, false), Switch(3927, false), Whole(3936, 0),
    Switch(3915, false), Real(3933, 0),       Real(3913, 0),       Whole(3945, 0),      Real(3946, 0),
    Real(3947, 0),       Whole(3940, 0),      Whole(4507, 0),      Grey(3948, 1),       Switch(4500, false),
    Whole(4501, 0),      Whole(4502, 0),      Real(4503, 0),       Real(4504, 0),       Whole(4505, 0),
    Real(3916, 0),       Linked(4139),        Switch(3931, false), Real(3917, 0),       Whole(3924, 0),
    Linked(4140),        Switch(3932, false)};
// Numbers below 4000 are those of the fourth table plus 50, the ones from 4500 on plus 100: 3945
// becomes 3995 and 4525 becomes 4625.
constexpr Row SPECULAR_5[] = {
    Whole(3950, 0),      Grey(3955, 1),       Real(3956, 0),       Linked(4128),        Whole(3976, 0),
    Real(3957, 0),       Switch(3978, false), Linked(4179),        Real(4625, 0),       Grey(3971, 1),
    Linked(4155),        Switch(3984, false), Grey(3972, 1),       Linked(4156),        Switch(3985, false),
    Switch(4606, false), Switch(4620, false), Real(3959, 0),       Linked(4129),        Real(3960, 0),
    Switch(3979, false), Real(3962, 0),       Switch(3980, false), Switch(3977, false), Whole(3986, 0),
    Switch(3965, false), Real(3983, 0),       Real(3963, 0),       Whole(3995, 0),      Real(3996, 0),
    Real(3997, 0),       Whole(3990, 0),      Whole(4607, 0),      Grey(3998, 1),       Switch(4600, false),
    Whole(4601, 0),      Whole(4602, 0),      Real(4603, 0),       Real(4604, 0),       Whole(4605, 0),
    Real(3966, 0),       Linked(4141),        Switch(3981, false), Real(3967, 0),       Whole(3974, 0),
    Linked(4142),        Switch(3982, false)};

// One of the five reflections of Tarv's advanced material.
struct SpecularLayer : SectionBase {
  // The numbers of most parameters follow that of the first one, those of the textures that of the first texture.
  SpecularLayer(Int32 switchId, Int32 first, Int32 firstTexture, Kestal::ArrayView<Row const> others)
      : SectionBase(switchId),
        color(this, first + 1),
        amount(this, first + 2),
        texture(this, firstTexture),
        mixMode(this, first + 25),
        mixAmount(this, first + 3),
        ior(this, first + 19, 1.6),
        hasFresnel(this, first + 18),
        glossiness(this, first + 11),
        glossinessTexture(this, firstTexture + 3),
        rest(this, others) {}

  // Members are initialised in the order declared here, whatever the order of the constructor's
  // list; keep the two alike. For the second layer, with 3700 as first, the colour is 3701, the
  // amount 3702, the index of refraction 3719 and the mix mode 3725.
  Fields::Color color;
  CReal amount;  // of the colour
  Texture texture;
  // The enumeration names three modes, but the field may hold other numbers too, so a switch over
  // it needs a default branch that takes the texture alone.
  Enum<TextureMixMode> mixMode;
  CReal mixAmount;
  CReal ior;
  Fields::Bool hasFresnel;
  CReal glossiness;
  // Third after the layer's first texture; the two between are in the table. In the first layer
  // these are 4110 for the texture, 4111 and 4112 in the table and 4113 here.
  Texture glossinessTexture;
  // Receives a view, which does not own its rows; the tables above have static storage and so
  // outlive the layers. The table must be the one for the same layer as the numbers, which the
  // compiler cannot check.
  Carried rest;
};

}
