// What a projector shines onto things: squares, brighter near the projector.
#pragma shader Slide
#pragma property _Color color 1 1 1 1
#pragma pass
#pragma state zWrite Off srcBlend One destBlend One colMask RGB
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP, quarn_Projector, quarn_ProjectorDistance;
in vec3 in_POSITION0;
out vec4 place;
out float distance;
void main()
{
    vec4 position = vec4(in_POSITION0, 1);
    place = quarn_Projector * position;
    distance = (quarn_ProjectorDistance * position).x;
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * position);
}
#pragma fragment
uniform vec4 _Color;
in vec4 place;
in float distance;
out vec4 color;
void main()
{
    vec2 uv = place.xy / place.w;
    bool isInside = place.w > 0.0 && distance > 0.0 && distance < 1.0 && uv.x > 0.0 && uv.x < 1.0 && uv.y > 0.0 && uv.y < 1.0;
    float square = fract(floor(uv.x * 4.0) * 0.5 + floor(uv.y * 4.0) * 0.5);
    color = isInside ? _Color * (1.0 - distance) * (0.5 + square) : vec4(0);
}
