// What it sends to the eye of one light.
float arriving = max(dot(normal, to_light), 0.0);
color += surface[0] * light_color * arriving;

// Views in the enhanced mode show highlights.
if ((_PROGRAM_FLAG__ & 1u) != 0u && arriving > 0.0) {
  float glossiness = _REFLECTANCE_GLOSSINESS__;
  if ((_TEXTURE_FLAG__ & 8u) != 0u) glossiness *= texture(_REFLECTANCE_GLOSSINESS_TEXTURE__, uv).r;
  float roughness = max(1.0 - glossiness, 0.1);
  vec3 to_eye = normalize(eye_position - world_position), halfway = normalize(to_light + to_eye);
  float width = roughness * roughness * roughness * roughness, across = max(dot(normal, halfway), 0.0);
  float spread = across * across * (width - 1.0) + 1.0;
  float fresnel = 0.04 + 0.96 * pow(1.0 - clamp(dot(to_eye, halfway), 0.0, 1.0), 5.0);
  color += surface[1] * light_color * arriving * fresnel * width / (4.0 * spread * spread);
}
