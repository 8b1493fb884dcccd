// As Hidden/VideoDecode, for textures whose places are pixels.
#pragma shader Hidden/VideoDecodeOSX
#pragma property _MainTex texture white
#pragma state zTest Always zWrite Off culling Off
#pragma keywords _ ADJUST_TO_LINEARSPACE
uniform sampler2DRect _MainTex;
vec3 Adjust(vec3 value)
{
#ifdef ADJUST_TO_LINEARSPACE
    return mix(value / 12.92, pow((value + 0.055) / 1.055, vec3(2.4)), greaterThan(value, vec3(0.04045)));
#else
    return value;
#endif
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

#pragma pass Flip_RGBARect_To_RGBA
#pragma fragment
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, vec2(uv.x, 1 - uv.y) * textureSize(_MainTex));
    color.rgb = Adjust(color.rgb);
}

#pragma pass Flip_RGBASplitRect_To_RGBA
#pragma fragment
in vec2 uv;
out vec4 color;
void main()
{
    vec2 size = textureSize(_MainTex);
    vec2 left = vec2(uv.x / 2, 1 - uv.y) * size;
    color = vec4(Adjust(texture(_MainTex, left).rgb), texture(_MainTex, left + vec2(size.x / 2, 0)).g);
}
