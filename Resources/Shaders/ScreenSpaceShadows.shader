// Collects the shadows of a directional light for the whole image.
#pragma shader Hidden/Internal-ScreenSpaceShadows
#pragma property _ShadowMapTexture texture white
#pragma alternative ShadowmapFilter PCF_SOFT
#pragma state zWrite Off zTest Always culling Off
#pragma pass
#pragma keywords _ SHADOWS_SPLIT_SPHERES
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 texCoord;
#ifdef EYE
in vec3 in_TEXCOORD1; // from the eye to the far plane's corner
flat out vec3 start;
out vec3 way;
#ifdef STEREO_INSTANCING_ON
in vec3 in_TEXCOORD2; // from the right eye
#endif
#endif
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    texCoord = in_TEXCOORD0;
#ifdef EYE
    way = in_TEXCOORD1;
#ifdef STEREO_INSTANCING_ON
    way = EYE == 0 ? way : in_TEXCOORD2;
#endif
    way = mat3(quarn_StereoCameraToWorld[EYE]) * way;
    start = quarn_StereoWorldSpaceCameraPos[EYE].xyz;
#endif
}
#pragma fragment
#pragma include StereoImage.glsl
uniform IMAGE_SAMPLER _CameraDepthTexture;
uniform sampler2DShadow _ShadowMapTexture;
uniform mat4 quarn_WorldToShadow0, quarn_WorldToShadow1, quarn_WorldToShadow2, quarn_WorldToShadow3;
uniform vec4 _LightSplitsNear, _LightSplitsFar, _LightShadowData;
#pragma include ShadowFade.glsl
uniform vec4 quarn_ShadowSplitSpheres0, quarn_ShadowSplitSpheres1, quarn_ShadowSplitSpheres2;
uniform vec4 quarn_ShadowSplitSpheres3, quarn_ShadowSplitSqRadii;
in vec2 texCoord;
out vec4 color;

#ifdef METAL
float getDepth(vec2 coord) { return 1.0 - texture(_CameraDepthTexture, inSlice(coord)).r; } // near things have the greater one
#else
float getDepth(vec2 coord) { return texture(_CameraDepthTexture, inSlice(coord)).r; }
#endif

#if defined(QUARN_SINGLE_PASS_STEREO) || defined(STEREO_INSTANCING_ON)
uniform vec4 _ProjectionParams;
flat in vec3 start;
in vec3 way;
/// w is the distance before the eye.
vec4 findPlace()
{
    float atNearPlane = _ProjectionParams.z / _ProjectionParams.y;
    float depth = 1.0 / mix(atNearPlane, 1.0, getDepth(texCoord));
    return vec4(start + way * depth, depth * _ProjectionParams.z);
}
#else
uniform mat4 quarn_CameraInvProjection, quarn_CameraToWorld;
/// w is the distance before the camera.
vec4 findPlace()
{
    vec4 inView = quarn_CameraInvProjection * vec4(vec3(texCoord, getDepth(texCoord)) * 2.0 - 1.0, 1);
    inView /= inView.w;
    return vec4((quarn_CameraToWorld * vec4(inView.xy, -inView.z, 1)).xyz, -inView.z);
}
#endif

/// Returns 1 in the component of the cascade that contains the place, and 0 in the others.
vec4 findCascade(vec3 place, float depth)
{
#ifdef SHADOWS_SPLIT_SPHERES
    vec3 to0 = place - quarn_ShadowSplitSpheres0.xyz, to1 = place - quarn_ShadowSplitSpheres1.xyz;
    vec3 to2 = place - quarn_ShadowSplitSpheres2.xyz, to3 = place - quarn_ShadowSplitSpheres3.xyz;
    vec4 distances = vec4(dot(to0, to0), dot(to1, to1), dot(to2, to2), dot(to3, to3));
    vec4 isWithin = vec4(lessThan(distances, quarn_ShadowSplitSqRadii));
    isWithin.yzw = clamp(isWithin.yzw - isWithin.xyz, 0.0, 1.0);
    return isWithin;
#else
    return vec4(greaterThanEqual(vec4(depth), _LightSplitsNear)) * vec4(lessThan(vec4(depth), _LightSplitsFar));
#endif
}

#ifdef PCF_SOFT
uniform vec4 _ShadowMapTexture_TexelSize;
float getLight(vec3 coord)
{
    vec4 way = vec4(_ShadowMapTexture_TexelSize.xy, -_ShadowMapTexture_TexelSize.xy) * 0.5;
    return (texture(_ShadowMapTexture, coord + vec3(way.xy, 0)) + texture(_ShadowMapTexture, coord + vec3(way.zy, 0)) +
            texture(_ShadowMapTexture, coord + vec3(way.xw, 0)) + texture(_ShadowMapTexture, coord + vec3(way.zw, 0))) * 0.25;
}
#else
float getLight(vec3 coord) { return texture(_ShadowMapTexture, coord); }
#endif

void main()
{
    vec4 found = findPlace(), place = vec4(found.xyz, 1);
    vec4 isWithin = findCascade(found.xyz, found.w);
    vec4 coord = (quarn_WorldToShadow0 * place) * isWithin.x + (quarn_WorldToShadow1 * place) * isWithin.y +
                 (quarn_WorldToShadow2 * place) * isWithin.z + (quarn_WorldToShadow3 * place) * isWithin.w;
    float light = dot(isWithin, vec4(1)) > 0.0 ? getLight(coord.xyz) : 1.0;
    color = vec4(fadeShadow(light, place.xyz, found.w));
}
