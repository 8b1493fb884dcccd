// The sky after sunset.
#pragma shader Lanterns/Dusk
#pragma tag QUEUE Background
#pragma state zWrite Off culling Off
#pragma pass
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include ../../Resources/Shaders/StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0, in_TEXCOORD0;
out vec3 direction;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    direction = in_TEXCOORD0;
}
#pragma fragment
in vec3 direction;
out vec4 color;
void main()
{
    float height = max(normalize(direction).y, 0.0);
    color = vec4(mix(vec3(0.95, 0.5, 0.25), vec3(0.08, 0.1, 0.28), sqrt(height)), 1);
}
