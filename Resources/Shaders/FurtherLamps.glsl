// The lamps that are too many for passes of their own, up to four. They shine as the others do, but throw no shadows. Where
// there are none, all colours are 0: keywords would double all variants.
uniform vec4 quarn_4LightPosX0, quarn_4LightPosY0, quarn_4LightPosZ0;
uniform vec4 quarn_LightColor0, quarn_LightColor1, quarn_LightColor2, quarn_LightColor3;
uniform vec4 quarn_SpotDirection0, quarn_SpotDirection1, quarn_SpotDirection2, quarn_SpotDirection3;
uniform vec4 quarn_LightAtten0, quarn_LightAtten1, quarn_LightAtten2, quarn_LightAtten3;
vec3 getFurtherLamp(vec3 lamp, vec4 color, vec4 spot, vec4 shape, vec3 place, vec3 normal)
{
    vec3 way = lamp - place;
    float square = max(dot(way, way), 1e-6); // missing lamps lie at the origin
    vec3 toLamp = way * inversesqrt(square);
    float falloff = square * shape.z; // 25 at the end of its range
    float light = clamp((25.0 - falloff) / 9.0, 0.0, 1.0) / (1.0 + falloff);
    light *= clamp((max(dot(toLamp, spot.xyz), 0.0) - shape.x) * shape.y, 0.0, 1.0);
    return color.rgb * (light * max(dot(toLamp, normal), 0.0));
}
vec3 getFurtherLamps(vec3 place, vec3 normal)
{
    vec4 colors = abs(quarn_LightColor0) + abs(quarn_LightColor1) + abs(quarn_LightColor2) + abs(quarn_LightColor3);
    if (dot(colors, vec4(1)) == 0.0)
        return vec3(0);
    vec4 x = quarn_4LightPosX0, y = quarn_4LightPosY0, z = quarn_4LightPosZ0;
    return getFurtherLamp(vec3(x.x, y.x, z.x), quarn_LightColor0, quarn_SpotDirection0, quarn_LightAtten0, place, normal) +
           getFurtherLamp(vec3(x.y, y.y, z.y), quarn_LightColor1, quarn_SpotDirection1, quarn_LightAtten1, place, normal) +
           getFurtherLamp(vec3(x.z, y.z, z.z), quarn_LightColor2, quarn_SpotDirection2, quarn_LightAtten2, place, normal) +
           getFurtherLamp(vec3(x.w, y.w, z.w), quarn_LightColor3, quarn_SpotDirection3, quarn_LightAtten3, place, normal);
}
