// Behind it all colours are turned around.
#pragma shader Glass
#pragma grab _Behind
#pragma tag QUEUE Transparent
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
uniform sampler2D _Behind;
uniform vec4 _ScreenParams;
out vec4 color;
void main()
{
    color = vec4(1.0 - texture(_Behind, gl_FragCoord.xy / _ScreenParams.xy).rgb, 1);
}
