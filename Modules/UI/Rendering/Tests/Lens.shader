// Images that show what lies behind them.
#pragma shader Lens
#pragma grab _Behind
#pragma pass
#pragma vertex
uniform mat4 quarn_MatrixVP, quarn_ObjectToWorld;
in vec3 in_POSITION0;
out vec4 place;
void main() { gl_Position = place = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
uniform sampler2D _Behind;
in vec4 place;
out vec4 color;
void main() { color = texture(_Behind, place.xy / place.w * 0.5 + 0.5); }
