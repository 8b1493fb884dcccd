// A soft glow, which makes what lies behind it brighter.
#pragma shader Hidden/Internal-Halo
#pragma tag QUEUE Transparent
#pragma pass
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma state zWrite Off culling Off srcBlend One destBlend One colMask RGB
#pragma vertex
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
out vec4 vertexColor;
out vec2 uv;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    vertexColor = in_COLOR0;
    uv = in_TEXCOORD0;
}
#pragma fragment
#pragma include Fog.glsl
uniform sampler2D _HaloFalloff;
in vec4 vertexColor;
in vec2 uv;
out vec4 color;
void main()
{
    float falloff = texture(_HaloFalloff, uv).a * getClearness();
    color = vec4(vertexColor.rgb * falloff, falloff);
}
