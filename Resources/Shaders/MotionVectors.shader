// How far everything has moved on the screen since the last frame.
#pragma shader Hidden/Internal-MotionVectors
#pragma state culling Off
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON

// An object that moves by itself
#pragma pass
#pragma tag LIGHTMODE MotionVectors
#pragma state zWrite Off zTest LessEqual culling Back
#pragma vertex
#pragma include StereoVertex.glsl
#pragma include CameraMotion.glsl
uniform mat4 quarn_ObjectToWorld, _PreviousM;
uniform float _MotionVectorDepthBias, _HasLastPositionData;
in vec3 in_POSITION0, in_TEXCOORD4;
out vec4 present, previous;
void main()
{
    SELECT_EYE
    vec4 place = quarn_ObjectToWorld * vec4(in_POSITION0, 1);
    gl_Position = quarn_MatrixVP * place;
    float nearer = _MotionVectorDepthBias * gl_Position.w; // before the same surface
#ifdef METAL
    gl_Position.z -= nearer;
#else
    gl_Position.z += nearer;
#endif
    present = PRESENT_VP * place;
    previous = PREVIOUS_VP * (_PreviousM * vec4(_HasLastPositionData > 0.0 ? in_TEXCOORD4 : in_POSITION0, 1));
}
#pragma fragment
uniform float _ForceNoMotion;
in vec4 present, previous;
out vec4 color;
void main()
{
    color = vec4((present.xy / present.w - previous.xy / previous.w) * 0.5 * (1.0 - _ForceNoMotion), 0, 1);
}

// All that stands still, while the camera moves
#pragma pass
#pragma state zWrite Off zTest Always
#pragma include StillMotion.glsl

// The same, where the objects have no depth yet that they could be compared with
#pragma pass
#pragma state zWrite On zTest Always
#define WRITES_DEPTH
#pragma include StillMotion.glsl
