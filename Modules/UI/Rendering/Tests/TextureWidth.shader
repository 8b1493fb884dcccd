// Images that are as red as their texture is wide.
#pragma shader TextureWidth
#pragma property _MainTex texture white
#pragma pass
#pragma vertex
uniform mat4 quarn_MatrixVP, quarn_ObjectToWorld;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
uniform vec4 _MainTex_TexelSize;
out vec4 color;
void main() { color = vec4(_MainTex_TexelSize.z / 255.0, 0, 0, 1); }
