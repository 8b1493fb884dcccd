// The light that comes from everywhere, as the screen shows it.
uniform vec4 quarn_SHAr, quarn_SHAg, quarn_SHAb;
vec3 getLightAround(vec3 normal)
{
    vec4 n = vec4(normal, 1);
    vec3 light = max(vec3(dot(quarn_SHAr, n), dot(quarn_SHAg, n), dot(quarn_SHAb, n)), vec3(0));
    return max(1.055 * pow(light, vec3(0.4166667)) - 0.055, vec3(0));
}
