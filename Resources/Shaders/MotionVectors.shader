// How far everything has moved on the screen since the last frame.
#pragma shader Hidden/Internal-MotionVectors
#pragma state culling 0
uniform mat4 _PreviousVP, _NonJitteredVP;

// An object that moves by itself
#pragma pass
#pragma tag LIGHTMODE MotionVectors
#pragma state zWrite 0 zTest 4 culling 2
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP, _PreviousM;
uniform float _MotionVectorDepthBias, _HasLastPositionData;
in vec3 in_POSITION0, in_TEXCOORD4;
out vec4 present, previous;
void main()
{
    vec4 place = quarn_ObjectToWorld * vec4(in_POSITION0, 1);
    gl_Position = quarn_MatrixVP * place;
    gl_Position.z += _MotionVectorDepthBias * gl_Position.w; // before the same surface
    present = _NonJitteredVP * place;
    previous = _PreviousVP * (_PreviousM * vec4(_HasLastPositionData > 0.0 ? in_TEXCOORD4 : in_POSITION0, 1));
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
#pragma state zWrite 0 zTest 8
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
uniform sampler2D _CameraDepthTexture;
in vec2 texCoord;
out vec4 color;
#ifdef METAL
float getDepth(vec2 coord) { return 1.0 - texture(_CameraDepthTexture, coord).r; } // near things have the greater one
#else
float getDepth(vec2 coord) { return texture(_CameraDepthTexture, coord).r; }
#endif
void main()
{
    vec4 place = inverse(_NonJitteredVP) * vec4(vec3(texCoord, getDepth(texCoord)) * 2.0 - 1.0, 1);
    vec4 previous = _PreviousVP * (place / place.w);
    color = vec4(texCoord - (previous.xy / previous.w * 0.5 + 0.5), 0, 1);
}

// The same, where the objects have no depth yet that they could be compared with
#pragma pass
#pragma state zWrite 1 zTest 8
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
uniform sampler2D _CameraDepthTexture;
in vec2 texCoord;
out vec4 color;
#ifdef METAL
float getDepth(vec2 coord) { return 1.0 - texture(_CameraDepthTexture, coord).r; } // near things have the greater one
#else
float getDepth(vec2 coord) { return texture(_CameraDepthTexture, coord).r; }
#endif
void main()
{
    vec4 place = inverse(_NonJitteredVP) * vec4(vec3(texCoord, getDepth(texCoord)) * 2.0 - 1.0, 1);
    vec4 previous = _PreviousVP * (place / place.w);
    color = vec4(texCoord - (previous.xy / previous.w * 0.5 + 0.5), 0, 1);
    gl_FragDepth = texture(_CameraDepthTexture, texCoord).r;
}
