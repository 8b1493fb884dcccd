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
    vec4 position = quarn_MatrixVP * vec4(place, 1);
    // Whoever reads the map of a lamp that shines all around moves away from it by the bias: see LampShadow.glsl.
    float bias = quarn_LightShadowBias.w == 0.0 ? quarn_LightShadowBias.x : 0.0;
    // Close to a lamp, the bias mustn't push corners out of the map: large surfaces would lose parts of their shadow.
    float limit = mix(0.1 * max(position.w, 0.0), 1.0, quarn_LightShadowBias.y);
    // What is before the map's near plane still throws a shadow.
#ifdef METAL
    position.z -= clamp(abs(bias) / position.w, 0.0, limit);
    position.z = mix(position.z, min(position.z, position.w), quarn_LightShadowBias.y);
#else
    position.z += clamp(bias / position.w, 0.0, limit);
    position.z = mix(position.z, max(position.z, -position.w), quarn_LightShadowBias.y);
#endif
    return position;
}
