// What surfaces that were drawn before reflect: all that is around, and over it what each probe sees.
#pragma shader Hidden/Internal-DeferredReflections
#pragma property _SrcBlend float 1
#pragma property _DstBlend float 1
#pragma state srcBlend [_SrcBlend] destBlend [_DstBlend] srcBlendAlpha [_SrcBlend] destBlendAlpha [_DstBlend]
#pragma state zWrite Off zTest Always culling Off
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON

// One probe
#pragma pass
#pragma vertex
#pragma include ScreenWay.glsl
void main() { drawScreenQuadWithWay(); }
#pragma fragment
#pragma include ScreenPlace.glsl
#pragma include ProbeReflection.glsl
uniform IMAGE_SAMPLER _CameraGBufferTexture1, _CameraGBufferTexture2;
uniform samplerCube quarn_SpecCube0;
uniform vec4 quarn_SpecCube0_HDR, quarn_SpecCube0_BoxMin, quarn_SpecCube0_BoxMax, quarn_SpecCube0_ProbePosition;
uniform vec4 quarn_SpecCube1_ProbePosition; // w: how far the probe reaches beyond its box
out vec4 color;
void main()
{
    vec3 place = findPlace().xyz;
    vec3 normal = normalize(texture(_CameraGBufferTexture2, inSlice(texCoord)).xyz * 2.0 - 1.0);
    float reach = quarn_SpecCube1_ProbePosition.w;
    vec3 boxMin = quarn_SpecCube0_BoxMin.xyz, boxMax = quarn_SpecCube0_BoxMax.xyz;
    vec3 direction = seenFromProbe(place, reflect(place - start, normal), quarn_SpecCube0_ProbePosition,
                                   min(boxMin, place), max(boxMax, place));
    // Along the edges of things, neighbouring pixels see quite different things: always the finest level.
    vec3 reflected = textureLod(quarn_SpecCube0, direction, 0.0).rgb * quarn_SpecCube0_HDR.x;
    float outside = length(max(max(boxMin - place, place - boxMax), vec3(0)));
    color = vec4(reflected * texture(_CameraGBufferTexture1, inSlice(texCoord)).rgb, max(1.0 - outside / reach, 0.0));
}

// Adds all reflections to the other light
#pragma pass
#pragma keywords _ QUARN_HDR_ON
#pragma vertex
#pragma include ScreenQuad.glsl
void main() { drawScreenQuad(); }
#pragma fragment
#pragma include StereoImage.glsl
uniform IMAGE_SAMPLER _CameraReflectionsTexture;
in vec2 texCoord;
out vec4 color;
void main()
{
    color = vec4(texture(_CameraReflectionsTexture, inSlice(texCoord)).rgb, 0);
#ifndef QUARN_HDR_ON
    color = exp2(-color);
#endif
}
