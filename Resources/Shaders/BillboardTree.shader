// Pictures of trees far away, which turn to the camera.
#pragma shader Hidden/TerrainEngine/BillboardTree
#pragma property _MainTex texture white
#pragma tag QUEUE AlphaTest
#pragma tag IGNOREPROJECTOR True
#pragma pass
#pragma state culling Off
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include StereoVertex.glsl
uniform vec4 _TreeBillboardCameraRight, _TreeBillboardCameraUp, _TreeBillboardCameraFront, _TreeBillboardCameraPos;
uniform vec4 _TreeBillboardDistances;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0, in_TEXCOORD1;
out vec4 tint;
out vec2 uv;
void main()
{
    SELECT_EYE
    // Along the trunks a tree is as high as it is wide.
    vec3 place = in_POSITION0 + _TreeBillboardCameraRight.xyz * in_TEXCOORD1.x +
                 _TreeBillboardCameraUp.xyz * mix(in_TEXCOORD1.y, in_TEXCOORD0.y, _TreeBillboardCameraPos.w);
    vec3 way = in_POSITION0 - _TreeBillboardCameraPos.xyz;
    if (dot(way, way) > _TreeBillboardDistances.x)
        place = in_POSITION0;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    // The picture leans back into the ground, but hides it as the tree's nearer side would.
    vec4 front = quarn_MatrixVP * vec4(place + _TreeBillboardCameraFront.xyz * abs(in_TEXCOORD1.x), 1);
    gl_Position.z = front.z / front.w * gl_Position.w;
    tint = in_COLOR0;
    uv = vec2(in_TEXCOORD0.x, in_TEXCOORD0.y > 0.0 ? 1.0 : 0.0);
}
#pragma fragment
#pragma include Fog.glsl
uniform sampler2D _MainTex;
in vec4 tint;
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, uv);
    if (color.a < 0.5)
        discard;
    color *= tint;
    color.rgb = inFog(color.rgb);
}
