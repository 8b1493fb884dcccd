// The lamps that are too many for passes of their own, up to four. They shine as the others do, but throw no shadows, and
// spots have no edge. Where there are none, all colours are 0: keywords would double all variants.
uniform vec4 quarn_4LightPosX0, quarn_4LightPosY0, quarn_4LightPosZ0, quarn_4LightAtten0;
uniform vec4 quarn_LightColor0, quarn_LightColor1, quarn_LightColor2, quarn_LightColor3;
vec3 getFurtherLamps(vec3 place, vec3 normal)
{
    vec4 colors = abs(quarn_LightColor0) + abs(quarn_LightColor1) + abs(quarn_LightColor2) + abs(quarn_LightColor3);
    if (dot(colors, vec4(1)) == 0.0)
        return vec3(0);
    vec4 x = quarn_4LightPosX0 - place.x, y = quarn_4LightPosY0 - place.y, z = quarn_4LightPosZ0 - place.z;
    vec4 squares = max(x * x + y * y + z * z, vec4(1e-6));
    vec4 falloff = squares * quarn_4LightAtten0; // 25 at the end of its range
    vec4 light = clamp((25.0 - falloff) / 9.0, 0.0, 1.0) / (1.0 + falloff);
    light *= max(x * normal.x + y * normal.y + z * normal.z, vec4(0)) / sqrt(squares);
    return quarn_LightColor0.rgb * light.x + quarn_LightColor1.rgb * light.y + quarn_LightColor2.rgb * light.z +
           quarn_LightColor3.rgb * light.w;
}
