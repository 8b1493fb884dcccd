// Where a vertex of a tree is in the world.
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld, _TerrainEngineBendTree;
uniform vec4 _TreeInstanceScale, _SquashPlaneNormal;
uniform float _SquashAmount;
in vec3 in_POSITION0;
vec4 getPlace()
{
    vec3 place = mat3(_TerrainEngineBendTree) * (in_POSITION0 * _TreeInstanceScale.xyz);
    vec3 flat_ = place - _SquashPlaneNormal.xyz * (dot(_SquashPlaneNormal.xyz, place) + _SquashPlaneNormal.w);
    return quarn_ObjectToWorld * vec4(mix(flat_, place, _SquashAmount), 1);
}
vec3 getNormal(vec3 normal)
{
    return mat3(_TerrainEngineBendTree) * (normal * sign(_TreeInstanceScale.xyz)); // prefabs may be mirrored
}
