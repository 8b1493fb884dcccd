// Sprites without light.
#pragma shader Sprites/Default
#pragma property _MainTex texture white
#pragma property _Color color 1 1 1 1
#pragma property _RendererColor color 1 1 1 1
#pragma property _Flip vector 1 1 1 1
#pragma property PixelSnap float 0
// For instances that scripts draw: these are no sprites, and set neither property.
#pragma property quarn_SpriteRendererColorArray color 1 1 1 1
#pragma property quarn_SpriteFlipArray vector 1 1 1 1
#pragma tag QUEUE Transparent
#pragma tag IGNOREPROJECTOR True
#pragma tag RenderType Transparent
#pragma tag PreviewType Plane
#pragma tag CanUseSpriteAtlas True
#pragma pass
#pragma state culling Off zWrite Off srcBlend One destBlend OneMinusSrcAlpha srcBlendAlpha One destBlendAlpha OneMinusSrcAlpha
#pragma keywords _ PIXELSNAP_ON
#pragma keywords _ INSTANCING_ON
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include StereoVertex.glsl
uniform vec4 _ScreenParams;
uniform vec4 _Color;
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2 // until the engine knows how many there are
#endif
struct Instance
{
    mat4 quarn_ObjectToWorldArray;
    vec4 quarn_SpriteRendererColorArray;
    vec2 quarn_SpriteFlipArray;
};
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
uniform int quarn_BaseInstanceID;
#define INSTANCE instances[INSTANCE_ID + quarn_BaseInstanceID]
#define TO_WORLD INSTANCE.quarn_ObjectToWorldArray
#define RENDERER_COLOR INSTANCE.quarn_SpriteRendererColorArray
#define FLIP INSTANCE.quarn_SpriteFlipArray
#else
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _RendererColor;
uniform vec4 _Flip;
#define TO_WORLD quarn_ObjectToWorld
#define RENDERER_COLOR _RendererColor
#define FLIP _Flip.xy
#endif
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
out vec4 vertexColor;
out vec2 uv;
void main()
{
    SELECT_EYE
    vec4 place = quarn_MatrixVP * (TO_WORLD * vec4(in_POSITION0.xy * FLIP, in_POSITION0.z, 1));
#ifdef PIXELSNAP_ON
    vec2 pixels = _ScreenParams.xy / 2;
    // Corners that lie between pixels are all rounded the same way: else a sprite would change its size as it moves.
    place.xy = floor(place.xy / place.w * pixels + 0.502) / pixels * place.w;
#endif
    gl_Position = place;
    vertexColor = in_COLOR0 * _Color * RENDERER_COLOR;
    uv = in_TEXCOORD0;
}
#pragma fragment
uniform sampler2D _MainTex;
in vec4 vertexColor;
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, uv) * vertexColor;
    color.rgb *= color.a;
}
