// What _CameraDepthNormalsTexture has of a surface. The normal is as the eye sees it: z comes towards it. The depth is 1
// at the far plane; where nothing is, it is beyond.
vec4 packDepthNormal(float depth, vec3 normal)
{
    float fine = fract(depth * 255.0);
    return vec4(normal.xy / sqrt(8.0 * max(1.0 + normal.z, 0.001)) + 0.5, depth - fine / 255.0, fine);
}
float unpackDepth(vec4 stored) { return stored.z + stored.w / 255.0; }
vec3 unpackNormal(vec4 stored)
{
    vec2 xy = stored.xy * 4.0 - 2.0;
    float square = dot(xy, xy);
    return vec3(xy * sqrt(max(1.0 - square / 4.0, 0.0)), 1.0 - square / 2.0);
}
