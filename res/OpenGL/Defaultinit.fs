// What the surface is like: diffuse colour, reflection and opacity, each mixed with its texture.
vec3 surface[3] = vec3[3](to_linear(_DIFFUSE_COLOR__.rgb), to_linear(_REFLECTANCE_COLOR__.rgb), _ALPHA_COLOR__.rgb);
float levels[3] = float[3](_DIFFUSE_COLOR__.a, _REFLECTANCE_COLOR__.a, _ALPHA_LEVEL__);
vec3 textures[3] = vec3[3](to_linear(texture(_DIFFUSE_TEXTURE__, uv).rgb),
                           to_linear(texture(_REFLECTANCE_TEXTURE__, uv).rgb), texture(_ALPHA_TEXTURE__, uv).rgb);
uint texture_bits[3] = uint[3](1u, 4u, 64u);
uint mix_modes[3] = uint[3](_DIFFUSE_MIX_MODE__, _REFLECTANCE_MIX_MODE__, _ALPHA_MIX_MODE__);
float amounts[3] = float[3](_DIFFUSE_MIX_VALUE__, _REFLECTANCE_MIX_VALUE__, _ALPHA_MIX_VALUE__);
for (int i = 0; i < 3; ++i) {
  if ((_TEXTURE_FLAG__ & texture_bits[i]) != 0u) {
    vec3 own = surface[i], image = textures[i];
    float amount = amounts[i];
    if (mix_modes[i] == 0u) surface[i] = mix(own, image, amount);
    else if (mix_modes[i] == 1u) surface[i] = own + image * amount;
    else if (mix_modes[i] == 2u) surface[i] = image - own * amount;
    else if (mix_modes[i] == 3u) surface[i] = own * image * amount;
    else surface[i] = own * mix(vec3(1.0), image, amount);
  }
  surface[i] = clamp(surface[i] * levels[i], 0.0, 1.0);
}
alpha = dot(surface[2], vec3(1.0 / 3.0));
