// The light that comes from everywhere.
#pragma include ColorSpace.glsl
uniform vec4 quarn_SHAr, quarn_SHAg, quarn_SHAb;
vec3 getLightAround(vec3 normal)
{
    vec4 n = vec4(normal, 1);
    return fromLinear(max(vec3(dot(quarn_SHAr, n), dot(quarn_SHAg, n), dot(quarn_SHAb, n)), vec3(0)));
}
