// How the normal maps of its layers turn the ground's normal. Their textures lie along x and z. Comes after
// TerrainSurface.glsl.
#ifdef TERRAIN_LAYERS
uniform sampler2D _Normal0, _Normal1, _Normal2, _Normal3;
uniform vec4 _Normal0_TexelSize, _Normal1_TexelSize, _Normal2_TexelSize, _Normal3_TexelSize;
uniform float _NormalScale0, _NormalScale1, _NormalScale2, _NormalScale3;
vec3 getBump(sampler2D normals, vec4 place, float scale, vec2 uv)
{
    vec4 texel = texture(normals, uv * place.xy + place.zw);
    vec2 slope = vec2(texel.r * texel.a, texel.g) * 2.0 - 1.0; // packed maps have x in alpha, and red is 1
    return vec3(slope * scale, sqrt(max(1.0 - dot(slope, slope), 0.0)));
}
vec3 getBumpyNormal(vec3 normal, vec2 uv)
{
    // Layers without a normal map have an even one of 4 by 4 texels. A number tells: keywords would double all variants.
    if (max(max(_Normal0_TexelSize.z, _Normal1_TexelSize.z), max(_Normal2_TexelSize.z, _Normal3_TexelSize.z)) <= 4.0)
        return normal;
    vec4 weights = getWeights(uv);
    vec3 bump = getBump(_Normal0, _Splat0_ST, _NormalScale0, uv) * weights.r +
                getBump(_Normal1, _Splat1_ST, _NormalScale1, uv) * weights.g +
                getBump(_Normal2, _Splat2_ST, _NormalScale2, uv) * weights.b +
                getBump(_Normal3, _Splat3_ST, _NormalScale3, uv) * weights.a;
    vec3 east = normalize(vec3(normal.y, -normal.x, 0));
    return normalize(east * bump.x + cross(east, normal) * bump.y + normal * (bump.z + 0.00001));
}
#else
vec3 getBumpyNormal(vec3 normal, vec2 uv) { return normal; }
#endif
