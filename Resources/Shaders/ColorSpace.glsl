// Games calculate in the colours of the screen, or in linear ones. Shaders that include this have the property _Gray, half
// as bright as white on the screen: the engine hands colours over as the game has them.
uniform vec4 _Gray;
vec3 fromLinear(vec3 light)
{
    return _Gray.r < 0.4 ? light : max(1.055 * pow(light, vec3(0.4166667)) - 0.055, vec3(0));
}
vec3 fromScreen(vec3 color)
{
    if (_Gray.r >= 0.4)
        return color;
    return mix(color / 12.92, pow((color + 0.055) / 1.055, vec3(2.4)), step(vec3(0.04045), color));
}
