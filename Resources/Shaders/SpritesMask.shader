// Where sprite masks are. Draws nothing: who uses it counts in the stencil.
#pragma shader Sprites/Mask
#pragma property _MainTex texture white
#pragma property _Cutoff range 0.2 0 1
#pragma tag QUEUE Transparent
#pragma tag IGNOREPROJECTOR True
#pragma tag RenderType Transparent
#pragma tag PreviewType Plane
#pragma tag CanUseSpriteAtlas True
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma state culling Off zWrite Off colMask None
#pragma vertex
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0;
}
#pragma fragment
uniform sampler2D _MainTex;
uniform float _Cutoff;
in vec2 uv;
out vec4 color;
void main()
{
    if (texture(_MainTex, uv).a < _Cutoff)
        discard;
    color = vec4(0);
}
