// Meshes in place of particles: those that the device multiplies are darker.
#pragma shader Swarm
#pragma pass
#pragma state culling Back
#pragma keywords _ PROCEDURAL_INSTANCING_ON
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
out vec4 tint;
#ifdef PROCEDURAL_INSTANCING_ON
struct Particle
{
    float place[12];
    uint color;
    float frame;
};
layout(std430, binding = 0) readonly buffer quarn_ParticleInstanceData { Particle particles[]; };
uniform float quarn_BaseInstanceID, quarn_ParticleUseMeshColors;
void main()
{
    Particle particle = particles[gl_InstanceID + int(quarn_BaseInstanceID)];
    vec3 place = vec3(0);
    for (int i = 0; i < 3; ++i)
    {
        vec3 corner = vec3(in_POSITION0);
        place[i] = particle.place[i] * corner.x + particle.place[3 + i] * corner.y + particle.place[6 + i] * corner.z +
                   particle.place[9 + i];
    }
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    tint = unpackUnorm4x8(particle.color) * vec4(0.5, 0.5, 0.5, 1);
    if (quarn_ParticleUseMeshColors > 0)
        tint *= in_COLOR0;
}
#else
void main()
{
    gl_Position = quarn_MatrixVP * vec4(in_POSITION0, 1);
    tint = in_COLOR0;
}
#endif
#pragma fragment
in vec4 tint;
out vec4 color;
void main() { color = tint; }
