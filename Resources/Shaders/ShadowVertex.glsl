// Where a surface stands in a shadow map, or in a camera's depth.
uniform vec4 _WorldSpaceLightPos0, quarn_LightShadowBias;
vec4 getShadowPosition(vec3 place, vec3 normal)
{
    // Surfaces sink a little, where the light only grazes them: else they would throw shadows on themselves.
    if (quarn_LightShadowBias.z != 0.0) // else there may be no light at all
    {
        vec3 toLight = normalize(_WorldSpaceLightPos0.xyz - place * _WorldSpaceLightPos0.w);
        float cosine = dot(normalize(normal), toLight);
        place -= normalize(normal) * (quarn_LightShadowBias.z * sqrt(max(1.0 - cosine * cosine, 0.0)));
    }
    // Things recede from spotlights in proportion, so that planes stay planes.
    place += (place - _WorldSpaceLightPos0.xyz) * quarn_LightShadowBias.w;
    vec4 position = quarn_MatrixVP * vec4(place, 1);
    if (quarn_LightShadowBias.y == 0.0)
        return position;
    // What is before the near plane of a sun's map still throws a shadow.
#ifdef METAL
    position.z = min(position.z - clamp(abs(quarn_LightShadowBias.x), 0.0, 1.0), position.w);
#else
    position.z = max(position.z + clamp(quarn_LightShadowBias.x, 0.0, 1.0), -position.w);
#endif
    return position;
}
