// What the air leaves of a colour, and what it adds. Without fog all of its numbers are 0. Light of further lamps only
// fades. The kind of fog is a number, because keywords would double all variants.
uniform vec4 quarn_FogParams, quarn_FogColor, quarn_OrthoParams, _ZBufferParams;
uniform float quarn_FogIsExponential;
float getDepth()
{
    if (quarn_OrthoParams.w == 0.0)
        return 1.0 / gl_FragCoord.w;
    return mix(1.0 / _ZBufferParams.w, 1.0 / (_ZBufferParams.z + _ZBufferParams.w), gl_FragCoord.z);
}
float getClearness()
{
    float depth = getDepth();
    if (quarn_FogParams.z != 0.0) // between two distances
        return clamp(depth * quarn_FogParams.z + quarn_FogParams.w, 0.0, 1.0);
    if (quarn_FogIsExponential != 0.0)
        return exp2(-quarn_FogParams.y * depth);
    float fog = quarn_FogParams.x * depth;
    return exp2(-fog * fog);
}
vec3 inFog(vec3 color) { return mix(quarn_FogColor.rgb, color, getClearness()); }
