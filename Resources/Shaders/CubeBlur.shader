// Makes a cube blurred, for a mip level that is half as large. _Texel is a pixel of that one; a side is 2 wide.
#pragma shader Hidden/CubeBlur
#pragma property _MainTex cube white
#pragma property _Texel float 0
#pragma property _Level float 0
#pragma property _Scale float 1
#pragma property _Radius float 3
#pragma pass
#pragma state zTest Always zWrite Off culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
in vec3 in_TEXCOORD0;
out vec3 direction;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    direction = in_TEXCOORD0;
}
#pragma fragment
uniform samplerCube _MainTex;
uniform float _Texel;
uniform float _Level;
uniform float _Scale;
uniform float _Radius;
in vec3 direction;
out vec4 color;
void main()
{
    vec3 ahead = normalize(direction);
    vec3 side = normalize(cross(ahead, abs(ahead.y) < 0.9 ? vec3(0, 1, 0) : vec3(1, 0, 0)));
    vec3 up = cross(side, ahead);
    float total = 0;
    color = vec4(0);
    for (float y = -_Radius; y <= _Radius; ++y)
        for (float x = -_Radius; x <= _Radius; ++x)
        {
            float weight = exp(-2 * (x * x + y * y) / (_Radius * _Radius));
            color += weight * textureLod(_MainTex, ahead + (side * x + up * y) * _Texel * _Scale, _Level);
            total += weight;
        }
    color /= total;
}
