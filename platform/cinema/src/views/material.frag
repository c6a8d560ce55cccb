#version 330 core
// Shades an object in a view. What its material adds stands where the marks are.
in vec3 world_position, world_normal;
in vec2 uv;
in float view_depth;
uniform vec3 eye_position;
uniform bool has_display_colors;  // as the document keeps them
uniform int light_count;
uniform sampler2D light_data;  // a row for each light
//UNIFORMS
layout(location = 0) out vec4 drawn_color;
layout(location = 1) out float drawn_depth;

vec3 to_linear(vec3 c) {
  if (!has_display_colors) return c;
  return mix(c / 12.92, pow((max(c, 0.0) + 0.055) / 1.055, vec3(2.4)), greaterThan(c, vec3(0.04045)));
}
vec3 to_screen(vec3 c) {
  return mix(c * 12.92, 1.055 * pow(max(c, 0.0), vec3(1.0 / 2.4)) - 0.055, greaterThan(c, vec3(0.0031308)));
}

// The way to a light, and what arrives of it.
void reach_light(int light, out vec3 to_light, out vec3 light_color) {
  vec4 color = texelFetch(light_data, ivec2(0, light), 0), place = texelFetch(light_data, ivec2(1, light), 0);
  vec4 shine = texelFetch(light_data, ivec2(2, light), 0);
  float kind = place.w, falloff = color.w, inner = shine.w, outer = texelFetch(light_data, ivec2(3, light), 0).x;
  light_color = color.rgb;
  to_light = -shine.xyz;
  if (kind == 0.0) return;
  vec3 way = place.xyz - world_position;
  to_light = normalize(way);
  if (falloff > 0.0) light_color *= falloff * falloff / max(dot(way, way), 1e-12);
  if (kind == 2.0) light_color *= smoothstep(outer, max(inner, outer + 1e-4), dot(-to_light, shine.xyz));
}

void main() {
  // Normals point to the viewer's side of the surface.
  vec3 normal = normalize(world_normal), color = vec3(0.0);
  vec3 facing = cross(dFdx(world_position), dFdy(world_position));
  if (dot(facing, eye_position - world_position) < 0.0) facing = -facing;
  if (dot(facing, normal) < 0.0) normal = -normal;
  float alpha = 1.0;
//LINES
  for (int light = 0; light < light_count; ++light) {
    vec3 to_light, light_color;
    reach_light(light, to_light, light_color);
//LIGHT LINES
  }
  drawn_color = vec4(to_screen(color), alpha);
  drawn_depth = view_depth;
}
