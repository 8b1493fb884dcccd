// Makes the pictures of films into colours. Planes have their bytes in the alpha channel. Where a film is transparent,
// the right half of its pictures tells how much.
#pragma shader Hidden/VideoDecode
#pragma property _MainTex texture white
#pragma property _SecondTex texture white
#pragma property _ThirdTex texture white
#pragma state zTest Always zWrite Off culling Off
#pragma keywords _ ADJUST_TO_LINEARSPACE
uniform sampler2D _MainTex, _SecondTex, _ThirdTex;
uniform vec4 _MainTex_TexelSize, _SecondTex_TexelSize;
uniform mat4 _MatrixColorConversion;
vec3 Adjust(vec3 value)
{
#ifdef ADJUST_TO_LINEARSPACE
    return mix(value / 12.92, pow((value + 0.055) / 1.055, vec3(2.4)), greaterThan(value, vec3(0.04045)));
#else
    return value;
#endif
}
// A place of the colour planes is for two pixels and two rows. The last one of an odd number has a place for itself, half
// of which lies outside the picture.
vec3 ConvertPlanes(vec2 place)
{
    vec2 colorPlace = place * _MainTex_TexelSize.zw / (2.0 * _SecondTex_TexelSize.zw);
    vec3 yuv = vec3(texture(_MainTex, place).a, texture(_SecondTex, colorPlace).a, texture(_ThirdTex, colorPlace).a);
    return Adjust(clamp(mat3(_MatrixColorConversion) * (yuv - vec3(16, 128, 128) / 255), 0, 1));
}
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0;
}

#pragma pass YCbCr_To_RGB1
#pragma fragment
in vec2 uv;
out vec4 color;
void main()
{
    color = vec4(ConvertPlanes(uv), 1);
}

#pragma pass YCbCrA_To_RGBAFull
#pragma fragment
in vec2 uv;
out vec4 color;
void main()
{
    vec2 left = vec2(uv.x / 2, uv.y);
    color = vec4(ConvertPlanes(left), texture(_MainTex, left + vec2(0.5, 0)).a);
}

// Transparency goes from 16 to 235, as brightness does.
#pragma pass YCbCrA_To_RGBA
#pragma fragment
in vec2 uv;
out vec4 color;
void main()
{
    vec2 left = vec2(uv.x / 2, uv.y);
    float alpha = texture(_MainTex, left + vec2(0.5, 0)).a;
    color = vec4(ConvertPlanes(left), clamp((alpha * 255 - 16) / 219, 0, 1));
}

#pragma pass Flip_RGBA_To_RGBA
#pragma fragment
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, vec2(uv.x, 1 - uv.y));
    color.rgb = Adjust(color.rgb);
}

#pragma pass Flip_RGBASplit_To_RGBA
#pragma fragment
in vec2 uv;
out vec4 color;
void main()
{
    vec2 left = vec2(uv.x / 2, 1 - uv.y);
    color = vec4(Adjust(texture(_MainTex, left).rgb), texture(_MainTex, left + vec2(0.5, 0)).g);
}
