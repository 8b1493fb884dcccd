// Lights the surfaces that were drawn before, and brings the light to the screen.
#pragma shader Hidden/Internal-DeferredShading
#pragma property _SrcBlend float 1
#pragma property _DstBlend float 1
uniform sampler2D _CameraDepthTexture, _CameraGBufferTexture0, _CameraGBufferTexture2;

// One light
#pragma pass
#pragma state srcBlend [_SrcBlend] destBlend [_DstBlend] srcBlendAlpha [_SrcBlend] destBlendAlpha [_DstBlend]
#pragma state zWrite 0 zTest 8 culling 0
#pragma keywords DIRECTIONAL DIRECTIONAL_COOKIE POINT POINT_COOKIE SPOT
#pragma keywords _ SHADOWS_SCREEN SHADOWS_DEPTH SHADOWS_CUBE
#pragma keywords _ SHADOWS_SHADOWMASK SHADOWS_SHADOWMASK+LIGHTMAP_SHADOW_MIXING
#pragma keywords _ QUARN_HDR_ON
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
out vec2 texCoord;
void main()
{
    texCoord = in_POSITION0.xy;
    gl_Position = quarn_MatrixVP * vec4(in_POSITION0, 1);
}
#pragma fragment
uniform sampler2D _LightTextureB0;
#ifdef POINT_COOKIE
uniform samplerCube _LightTexture0;
#else
uniform sampler2D _LightTexture0;
#endif
uniform mat4 quarn_CameraInvProjection, quarn_CameraToWorld, quarn_WorldToLight;
uniform vec4 _LightPos, _LightDir, _LightColor, _LightShadowData;
in vec2 texCoord;
out vec4 color;

#ifdef METAL
float getDepth(vec2 coord) { return 1.0 - texture(_CameraDepthTexture, coord).r; } // near things have the greater one
#else
float getDepth(vec2 coord) { return texture(_CameraDepthTexture, coord).r; }
#endif

#ifdef SHADOWS_SCREEN
uniform sampler2D _ShadowMapTexture;
float getShadow(vec3 place) { return texture(_ShadowMapTexture, texCoord).r; }
#else
#pragma include LampShadow.glsl
#endif

#ifdef SHADOWS_SHADOWMASK
uniform sampler2D _CameraGBufferTexture4;
uniform vec4 quarn_OcclusionMaskSelector;
#pragma include ShadowFade.glsl
float withBakedShadow(float drawn, vec3 place, float depth)
{
    float baked = dot(texture(_CameraGBufferTexture4, texCoord), quarn_OcclusionMaskSelector);
#ifdef LIGHTMAP_SHADOW_MIXING
    return min(drawn, baked);
#elif defined(SHADOWS_SCREEN) || defined(SHADOWS_DEPTH) || defined(SHADOWS_CUBE)
    // They begin where the drawn ones end.
    baked = mix(1.0, baked, getShadowFade(place, depth));
#ifdef SHADOWS_SCREEN
    return drawn + baked - 1.0; // these have faded as much
#else
    return min(drawn, baked);
#endif
#else
    return baked;
#endif
}
#else
float withBakedShadow(float drawn, vec3 place, float depth) { return drawn; }
#endif

void main()
{
    vec4 inView = quarn_CameraInvProjection * vec4(vec3(texCoord, getDepth(texCoord)) * 2.0 - 1.0, 1);
    inView /= inView.w;
    vec3 place = (quarn_CameraToWorld * vec4(inView.xy, -inView.z, 1)).xyz;
    vec3 normal = normalize(texture(_CameraGBufferTexture2, texCoord).xyz * 2.0 - 1.0);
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
    falloff *= inLight.w < 0.0 ? textureLod(_LightTexture0, inLight.xy / inLight.w, 0.0).a : 0.0;
#elif defined(POINT_COOKIE)
    falloff *= textureLod(_LightTexture0, inLight.xyz, 0.0).a;
#elif defined(DIRECTIONAL_COOKIE)
    falloff *= textureLod(_LightTexture0, inLight.xy, 0.0).a;
#endif
    float shadow = withBakedShadow(getShadow(place), place, -inView.z);
    float light = max(dot(normal, normalize(toLight)), 0.0) * falloff * shadow;
    color = vec4(texture(_CameraGBufferTexture0, texCoord).rgb * _LightColor.rgb * light, 0);
#ifndef QUARN_HDR_ON
    color = exp2(-color);
#endif
}

// What has come together, for cameras whose light has a texture of its own
#pragma pass
#pragma state zWrite 0 zTest 8 culling 0
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
out vec2 texCoord;
void main()
{
    texCoord = in_POSITION0.xy;
    gl_Position = quarn_MatrixVP * vec4(in_POSITION0, 1);
}
#pragma fragment
uniform sampler2D _LightBuffer;
in vec2 texCoord;
out vec4 color;
void main()
{
    color = vec4(-log2(texture(_LightBuffer, texCoord).rgb), 1);
}
