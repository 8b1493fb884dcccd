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
const float nearer = 1.0; // in shadow maps
float getDepth(vec2 coord) { return 1.0 - texture(_CameraDepthTexture, inSlice(coord)).r; } // near things have the greater one
#else
const float nearer = -1.0;
float getDepth(vec2 coord) { return texture(_CameraDepthTexture, inSlice(coord)).r; }
#endif

#if defined(QUARN_SINGLE_PASS_STEREO) || defined(STEREO_INSTANCING_ON)
uniform vec4 _ProjectionParams;
flat in vec3 start;
in vec3 way;
/// Returns the way from the eye to what the pixel shows. w is the distance before the eye.
vec4 findWay()
{
    float atNearPlane = _ProjectionParams.z / _ProjectionParams.y;
    float depth = 1.0 / mix(atNearPlane, 1.0, getDepth(texCoord));
    return vec4(way * depth, depth * _ProjectionParams.z);
}
#else
uniform mat4 quarn_CameraInvProjection, quarn_CameraToWorld;
#define start quarn_CameraToWorld[3].xyz
/// Returns the way from the camera to what the pixel shows. w is the distance before the camera.
vec4 findWay()
{
    vec4 inView = quarn_CameraInvProjection * vec4(vec3(texCoord, getDepth(texCoord)) * 2.0 - 1.0, 1);
    inView /= inView.w;
    return vec4(mat3(quarn_CameraToWorld) * vec3(inView.xy, -inView.z), -inView.z);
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

uniform vec4 _ShadowMapTexture_TexelSize;
#ifdef PCF_SOFT
const float reach = 1.5; // in texels
float getLight(vec3 coord)
{
    vec4 way = vec4(_ShadowMapTexture_TexelSize.xy, -_ShadowMapTexture_TexelSize.xy) * 0.5;
    return (texture(_ShadowMapTexture, coord + vec3(way.xy, 0)) + texture(_ShadowMapTexture, coord + vec3(way.zy, 0)) +
            texture(_ShadowMapTexture, coord + vec3(way.xw, 0)) + texture(_ShadowMapTexture, coord + vec3(way.zw, 0))) * 0.25;
}
#else
const float reach = 1.0;
float getLight(vec3 coord) { return texture(_ShadowMapTexture, coord); }
#endif

/// Whether the pixels around show the same plane: depth is linear over the image there.
bool isPlane(vec2 pixel)
{
    vec2 coord = clamp(texCoord, 1.5 * pixel, 1.0 - 1.5 * pixel);
    vec2 before = vec2(getDepth(coord - vec2(pixel.x, 0)), getDepth(coord - vec2(0, pixel.y)));
    vec2 behind = vec2(getDepth(coord + vec2(pixel.x, 0)), getDepth(coord + vec2(0, pixel.y)));
    vec2 bend = abs(before + behind - 2.0 * getDepth(coord));
    return all(lessThan(bend, 0.1 * abs(behind - before) + 3e-7));
}

void main()
{
    vec4 way = findWay();
    vec3 place = start + way.xyz, normal = normalize(cross(dFdx(way.xyz), dFdy(way.xyz)));
    vec2 pixel = abs(vec2(dFdx(texCoord.x), dFdy(texCoord.y)));
    vec4 isWithin = findCascade(place, way.w);
    mat4 toMap = isWithin.x > 0.0   ? quarn_WorldToShadow0
                 : isWithin.y > 0.0 ? quarn_WorldToShadow1
                 : isWithin.z > 0.0 ? quarn_WorldToShadow2
                                    : quarn_WorldToShadow3;
    float light = dot(isWithin, vec4(1)) > 0.0 ? getLight((toMap * vec4(place, 1)).xyz) : 1.0;
    // Where the light grazes a floor of boxes, their sides stand out at the seams, since surfaces sink in the map. So
    // what is close before a surface, and no higher than the map's texels, throws no shadow on it.
    vec3 toLight = normalize(vec3(toMap[0].z, toMap[1].z, toMap[2].z)) * nearer;
    float cosine = dot(normal, toLight);
    if (light < 1.0 && abs(cosine) < 0.6 && isPlane(pixel))
    {
        vec3 toRight = vec3(toMap[0].x, toMap[1].x, toMap[2].x), toTop = vec3(toMap[0].y, toMap[1].y, toMap[2].y);
        vec2 texel = _ShadowMapTexture_TexelSize.xy / vec2(length(toRight), length(toTop));
        float size = reach * max(texel.x, texel.y) * sqrt(1.0 - cosine * cosine);
        vec3 raised = place + normal * (size * sign(cosine));
        vec3 ahead = place + toLight * (size / max(abs(cosine), 0.01));
        light = max(light, min(getLight((toMap * vec4(raised, 1)).xyz), getLight((toMap * vec4(ahead, 1)).xyz)));
    }
    color = vec4(fadeShadow(light, place, way.w));
}
