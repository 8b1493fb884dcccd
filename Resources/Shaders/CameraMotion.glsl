// What the camera saw a frame ago, and sees now. StereoVertex.glsl comes before it.
#ifdef EYE
uniform mat4 _StereoPreviousVP[2];
uniform mat4 _StereoNonJitteredVP[2];
#define PREVIOUS_VP _StereoPreviousVP[EYE]
#define PRESENT_VP _StereoNonJitteredVP[EYE]
#else
uniform mat4 _PreviousVP, _NonJitteredVP;
#define PREVIOUS_VP _PreviousVP
#define PRESENT_VP _NonJitteredVP
#endif
