// Lights the surfaces that were drawn before, and brings the light to the screen.
#pragma shader Hidden/Internal-DeferredShading
#pragma property _SrcBlend float 1
#pragma property _DstBlend float 1

// One light
#pragma pass
#pragma state srcBlend [_SrcBlend] destBlend [_DstBlend] srcBlendAlpha [_SrcBlend] destBlendAlpha [_DstBlend]
#pragma state zWrite Off zTest Always culling Off
#pragma keywords POINT POINT+SHADOWS_CUBE POINT_COOKIE POINT_COOKIE+SHADOWS_CUBE SPOT SPOT+SHADOWS_DEPTH DIRECTIONAL DIRECTIONAL+SHADOWS_SCREEN DIRECTIONAL_COOKIE DIRECTIONAL_COOKIE+SHADOWS_SCREEN
#pragma keywords _ SHADOWS_SHADOWMASK SHADOWS_SHADOWMASK+LIGHTMAP_SHADOW_MIXING
#pragma keywords _ QUARN_HDR_ON
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include ScreenWay.glsl
void main() { drawScreenQuadWithWay(); }
#pragma fragment
#pragma include ScreenPlace.glsl
uniform IMAGE_SAMPLER _CameraGBufferTexture0, _CameraGBufferTexture2;
uniform sampler2D _LightTextureB0;
#ifdef POINT_COOKIE
uniform samplerCube _LightTexture0;
#else
uniform sampler2D _LightTexture0;
#endif
uniform mat4 quarn_WorldToLight;
uniform vec4 _LightPos, _LightDir, _LightColor, _LightShadowData;
out vec4 color;

#pragma include ShadowFade.glsl
#ifdef SHADOWS_SCREEN
uniform IMAGE_SAMPLER _ShadowMapTexture;
float getShadow(vec3 place, float depth) { return texture(_ShadowMapTexture, inSlice(texCoord)).r; }
#else
#pragma include LampShadow.glsl
#endif

#ifdef SHADOWS_SHADOWMASK
uniform IMAGE_SAMPLER _CameraGBufferTexture4;
uniform vec4 quarn_OcclusionMaskSelector;
float withBakedShadow(float drawn, vec3 place, float depth)
{
    float baked = dot(texture(_CameraGBufferTexture4, inSlice(texCoord)), quarn_OcclusionMaskSelector);
#ifdef LIGHTMAP_SHADOW_MIXING
    return min(drawn, baked);
#elif defined(SHADOWS_SCREEN) || defined(SHADOWS_DEPTH) || defined(SHADOWS_CUBE)
    // Baked shadows begin where the drawn ones end.
    return drawn + mix(1.0, baked, getShadowFade(place, depth)) - 1.0; // drawn shadows have faded as much
#else
    return baked;
#endif
}
#else
float withBakedShadow(float drawn, vec3 place, float depth) { return drawn; }
#endif

void main()
{
    vec4 found = findPlace();
    vec3 place = found.xyz;
    vec3 normal = normalize(texture(_CameraGBufferTexture2, inSlice(texCoord)).xyz * 2.0 - 1.0);
    vec4 inLight = quarn_WorldToLight * vec4(place, 1);
#if defined(DIRECTIONAL) || defined(DIRECTIONAL_COOKIE)
    vec3 toLight = -_LightDir.xyz;
    float falloff = 1.0;
#else
    vec3 toLight = _LightPos.xyz - place;
    float falloff = texture(_LightTextureB0, vec2(dot(toLight, toLight) * _LightPos.w)).r;
#endif
    // Along the edges of things, neighbouring pixels are far apart in the world: always the finest level.
#ifdef SPOT
    vec2 inCone = inLight.xy / inLight.w - 0.5;
    bool isInCone = inLight.w < 0.0 && max(abs(inCone.x), abs(inCone.y)) <= 0.5;
    falloff *= isInCone ? textureLod(_LightTexture0, inCone + 0.5, 0.0).a : 0.0;
#elif defined(POINT_COOKIE)
    falloff *= textureLod(_LightTexture0, inLight.xyz, 0.0).a;
#elif defined(DIRECTIONAL_COOKIE)
    falloff *= textureLod(_LightTexture0, inLight.xy, 0.0).a;
#endif
    float shadow = withBakedShadow(getShadow(place, found.w), place, found.w);
    float light = max(dot(normal, normalize(toLight)), 0.0) * falloff * shadow;
    color = vec4(texture(_CameraGBufferTexture0, inSlice(texCoord)).rgb * _LightColor.rgb * light, 0);
#ifndef QUARN_HDR_ON
    color = exp2(-color);
#endif
}

// Copies the collected light, for cameras whose light has a texture of its own
#pragma pass
#pragma state zWrite Off zTest Always culling Off
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include ScreenQuad.glsl
void main() { drawScreenQuad(); }
#pragma fragment
#pragma include StereoImage.glsl
uniform IMAGE_SAMPLER _LightBuffer;
in vec2 texCoord;
out vec4 color;
void main()
{
    color = vec4(-log2(texture(_LightBuffer, inSlice(texCoord)).rgb), 1);
}
