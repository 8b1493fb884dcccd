// Behind it all colours are turned around, and lie an eighth of the picture lower.
#pragma shader Glass
#pragma grab _Behind
#pragma tag QUEUE Transparent
#pragma pass
#pragma vertex
#pragma include ../../../Resources/Shaders/ImagePlace.glsl
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
out vec3 inGrab;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    inGrab = getPlaceInGrab(gl_Position);
}
#pragma fragment
#pragma include ../../../Resources/Shaders/ImagePlace.glsl
uniform sampler2D _Behind;
in vec3 inGrab;
out vec4 color;
void main()
{
    color = vec4(1.0 - texture(_Behind, inGrab.xy / inGrab.z + getWayInGrab(vec2(0, 0.125))).rgb, 1);
}
