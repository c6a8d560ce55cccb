#version 330 core
// Places an object in a view, for the programs of materials.
layout(location = 0) in vec3 corner_seen;  // from the camera
layout(location = 1) in vec3 corner_position;
layout(location = 2) in vec3 corner_normal;
layout(location = 3) in vec2 corner_uv;
uniform mat4 projection;
//UNIFORMS
out vec3 world_position, world_normal;
out vec2 uv;
out float view_depth;

void main() {
  gl_Position = projection * vec4(corner_seen, 1.0);
  world_position = corner_position;
  world_normal = corner_normal;
  uv = corner_uv;
  view_depth = corner_seen.z;
//LINES
}
