// Trees of terrains that are a single mesh. They bend in the wind, and become flat before pictures take their place.
#pragma shader Nature/Soft Occlusion
#pragma dependency BillboardShader Hidden/Nature/Soft Occlusion Rendertex
#pragma property _MainTex texture white
#pragma property _Color color 1 1 1 1
#pragma property _Cutoff float 0.5
#pragma property _Gray color 0.5 0.5 0.5 1
#pragma tag QUEUE AlphaTest
#pragma tag RENDERTYPE Tree
#pragma tag DISABLEBATCHING True
#pragma state culling Off
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass Sun
#pragma tag LIGHTMODE ForwardBase
#pragma keywords _ SHADOWS_SCREEN
#pragma vertex
#pragma include TreeVertex.glsl
#pragma include ImagePlace.glsl
in vec3 in_NORMAL0;
in vec2 in_TEXCOORD0;
out vec3 place, normal, inImage;
out vec2 uv;
void main()
{
    SELECT_EYE
    place = getPlace().xyz;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    inImage = getPlaceInImage(gl_Position);
    normal = getNormal(in_NORMAL0);
    uv = in_TEXCOORD0;
}
#pragma fragment
#pragma include LightAround.glsl
#pragma include FurtherLamps.glsl
#pragma include TreeDissolve.glsl
#pragma include Fog.glsl
#pragma include ImageShadow.glsl
uniform sampler2D _MainTex;
uniform vec4 _Color, _TreeInstanceColor, _WorldSpaceLightPos0, _LightColor0;
uniform float _Cutoff;
in vec3 place, normal;
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, uv) * _Color;
    if (color.a < _Cutoff)
        discard;
    dissolve(_TreeInstanceColor.a);
    vec3 n = normalize(normal);
    vec3 sun = _LightColor0.rgb * max(dot(n, _WorldSpaceLightPos0.xyz), 0.0);
    vec3 light = getLightAround(n) + sun * getImageShadow() + getFurtherLamps(place, n);
    color.rgb = inFog(color.rgb * _TreeInstanceColor.rgb * light);
    color.a = 1.0;
}
#pragma pass Lamp
#pragma tag LIGHTMODE ForwardAdd
#pragma state srcBlend One destBlend One destBlendAlpha One zWrite Off
#pragma keywords POINT POINT+SHADOWS_CUBE POINT_COOKIE POINT_COOKIE+SHADOWS_CUBE SPOT SPOT+SHADOWS_DEPTH DIRECTIONAL DIRECTIONAL+SHADOWS_SCREEN DIRECTIONAL_COOKIE DIRECTIONAL_COOKIE+SHADOWS_SCREEN
#pragma vertex
#pragma include TreeVertex.glsl
#pragma include ImagePlace.glsl
in vec3 in_NORMAL0;
in vec2 in_TEXCOORD0;
out vec3 place, normal, inImage;
out vec2 uv;
void main()
{
    SELECT_EYE
    place = getPlace().xyz;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    inImage = getPlaceInImage(gl_Position);
    normal = getNormal(in_NORMAL0);
    uv = in_TEXCOORD0;
}
#pragma fragment
#pragma include TreeDissolve.glsl
#pragma include Fog.glsl
#pragma include LampLight.glsl
uniform sampler2D _MainTex;
uniform vec4 _Color, _TreeInstanceColor;
uniform float _Cutoff;
in vec3 place, normal;
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, uv) * _Color;
    if (color.a < _Cutoff)
        discard;
    dissolve(_TreeInstanceColor.a);
    color.rgb *= _TreeInstanceColor.rgb * getLampLight(place, normalize(normal), 1.0) * getClearness();
    color.a = 0.0;
}
#pragma pass Shadow
#pragma tag LIGHTMODE ShadowCaster
#pragma vertex
#pragma include TreeVertex.glsl
#pragma include ShadowVertex.glsl
in vec3 in_NORMAL0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    SELECT_EYE
    gl_Position = getShadowPosition(getPlace().xyz, getNormal(in_NORMAL0));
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
