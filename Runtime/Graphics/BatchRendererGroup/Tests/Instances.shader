// Draws objects by themselves, or out of a buffer with many.
#pragma shader Instances
#pragma property _Color color 1 1 1 1
#pragma keywords _ WELD_INSTANCING_ON
layout(std140) uniform QuarnPerMaterial
{
    vec4 _Color;
};
#ifdef WELD_INSTANCING_ON
layout(std140) uniform QuarnWELDInstancing_InstanceVisibility
{
    uvec4 visible[256];
};
layout(std140) uniform quarn_WELDInstanceData
{
    vec4 data[1024];
};
layout(std140) uniform QuarnWELDInstancing_UserPropertyMetadata
{
    int quarn_WELDInstancingF16_Metadata_Place;
    int quarn_WELDInstancingF16_Metadata_InstanceColor;
};
#else
layout(std140) uniform QuarnPerDraw
{
    mat4 quarn_ObjectToWorld, quarn_WorldToObject;
    vec4 quarn_LODFade, quarn_WorldTransformParams;
};
#endif
#pragma pass
#pragma tag LIGHTMODE TestPipeline
#pragma vertex
uniform mat4 quarn_MatrixVP, _WorldToShadow;
in vec3 in_POSITION0;
out vec4 tint;
out vec3 shadow;
void main()
{
#ifdef WELD_INSTANCING_ON
    int index = int(visible[gl_InstanceID].x);
    vec4 instance = data[quarn_WELDInstancingF16_Metadata_Place + index];
    vec4 place = vec4(in_POSITION0 * instance.w + instance.xyz, 1);
    tint = data[quarn_WELDInstancingF16_Metadata_InstanceColor + index];
#else
    vec4 place = quarn_ObjectToWorld * vec4(in_POSITION0, 1);
    tint = _Color;
#endif
    gl_Position = quarn_MatrixVP * place;
    shadow = (_WorldToShadow * place).xyz * 0.5 + 0.5;
}
#pragma fragment
uniform sampler2D _ShadowMap;
in vec4 tint;
in vec3 shadow;
out vec4 color;
void main()
{
    // Many places lie on the edge of two pixels, where devices don't agree.
    float depth = texture(_ShadowMap, shadow.xy - 0.00002).r;
#ifdef METAL // where near is 1
    depth = 1 - depth;
#endif
    color = tint * (depth < shadow.z - 0.01 ? 0.4 : 1);
}
#pragma pass
#pragma tag LIGHTMODE SHADOWCASTER
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
void main()
{
#ifdef WELD_INSTANCING_ON
    vec4 instance = data[quarn_WELDInstancingF16_Metadata_Place + int(visible[gl_InstanceID].x)];
    gl_Position = quarn_MatrixVP * vec4(in_POSITION0 * instance.w + instance.xyz, 1);
#else
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
#endif
}
#pragma fragment
out vec4 color;
void main() { color = vec4(gl_FragCoord.z); }
