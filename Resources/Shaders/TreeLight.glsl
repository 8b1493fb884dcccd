// The light on trees that are drawn as pictures: what comes from everywhere, and the first lights that shine from afar.
#pragma include LightAround.glsl
uniform vec4 _TerrainTreeLightDirections[4], _TerrainTreeLightColors[4];
vec3 getTreeLight(vec3 normal)
{
    vec3 light = getLightAround(normal);
    for (int i = 0; i < 4; ++i)
        light += _TerrainTreeLightColors[i].rgb * max(dot(normal, _TerrainTreeLightDirections[i].xyz), 0.0);
    return light;
}
