// Images that show what lies behind them.
#pragma shader Lens
#pragma grab _Behind
#pragma pass
#pragma vertex
#pragma include ../../../../Resources/Shaders/ImagePlace.glsl
uniform mat4 quarn_MatrixVP, quarn_ObjectToWorld;
in vec3 in_POSITION0;
out vec3 place;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    place = getPlaceInGrab(gl_Position);
}
#pragma fragment
uniform sampler2D _Behind;
in vec3 place;
out vec4 color;
void main() { color = texture(_Behind, place.xy / place.z); }
