// What shadows leave of the sun's light, collected for the whole image. Without SHADOWS_SCREEN there are none.
#ifdef SHADOWS_SCREEN
#pragma include StereoImage.glsl
uniform IMAGE_SAMPLER _ShadowMapTexture;
in vec3 inImage;
float getImageShadow() { return texture(_ShadowMapTexture, inSlice(inImage.xy / inImage.z)).r; }
#else
float getImageShadow() { return 1.0; }
#endif
