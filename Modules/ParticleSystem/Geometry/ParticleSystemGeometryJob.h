#pragma once

#include "Modules/ParticleSystem/Geometry/ParticleMesh.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"

struct CullingViewInfo;

/// The view from which particles are drawn.
struct ParticleView
{
    explicit ParticleView(const CullingViewInfo& view);

    /// How far the camera leans to a side. Lights never do.
    float GetRoll() const;

    // The view of the pass, which for shadows is that of the light. It has no scale; the third axis leads towards the
    // viewer.
    Matrix4x4f toView;
    Matrix4x4f fromView;
    // The view of the camera for whose picture it is
    Matrix4x4f toCamera;
    Quaternionf cameraRotation;
    Vector3f cameraVelocity;
    float screenWidth; ///< of what the camera sees at a distance of 1, or anywhere if it is orthographic
    bool isOrthographic;
    bool isSeenInParallel;
    bool isShadowPass;
    bool hasOtherShaders; ///< than those of the materials
};

/// Chooses the mesh of a particle from those of the renderer.
struct ParticleMeshChoice
{
    /// Returns the index of the mesh. `explicitIndex` is -1 when the particle does not say which one it wants.
    int32_t operator()(uint32_t seed, int32_t explicitIndex) const;

    int32_t count = 0;
    float weights[ParticleRendererSettings::kMaxMeshes] = {};
    float totalWeight = 0; ///< 0: all alike
};

/// The meshes that are drawn in place of particles.
struct ParticleMeshSet
{
    int32_t GetIndex(const ParticleBuffer& particles, size_t index) const
    {
        return choice(particles.randomSeed[index], particles.hasMeshIndex ? int32_t(particles.meshIndex[index]) : -1);
    }

    ParticleMeshChoice choice;
    SharedObjectRef<const ParticleMesh> meshes[ParticleRendererSettings::kMaxMeshes];
    MinMaxAABB bounds; ///< of all of them
    // The room for all particles, or for as many as indices can count
    uint32_t vertexCount = 0;
    uint32_t indexCount = 0;
    // Only for meshes that the device multiplies: what it wants to know of each particle
    bool isInstanced = false;
    uint32_t instanceSize = 0;
    uint32_t instanceCounts[ParticleRendererSettings::kMaxMeshes] = {};
};

/// All data that decide how the particles of one system look in one view. Jobs have one each, and make vertices of it:
/// the components may change meanwhile, or go.
struct ParticleSystemGeometryJob
{
    using bitwise_movable = ParticleSystemGeometryJob;

    /// Takes the data from the components. It must be made on the main thread, when the system has no job. The caller
    /// adds the meshes.
    ParticleSystemGeometryJob(ParticleSystem& system, const ParticleSystemRenderer& renderer, const ParticleView& view);

    const ParticleBuffer& GetParticles() const { return data->particles; }
    const ParticleSystemModules& GetModules() const { return data->modules; }

    SharedObjectRef<ParticleSystemData> data;
    ParticleView view;
    ParticleLook look;
    ParticleVertexLayout layout;
    ParticleMeshSet meshes;
    Matrix4x4f localToWorld;  ///< of the space in which the particles are
    Vector3f emitterPosition; ///< in that space
    Quaternionf emitterRotation;
    Vector3f scale; ///< the emitter's
    bool isInLocalSpace;
    bool alignsToDirection; ///< the shape has turned the particles
    bool convertsColors;    ///< colours are converted to linear ones
};

/// Computes what each particle needs before its vertices are written. The last group of four is whole.
class ParticlePrepass
{
public:
    explicit ParticlePrepass(const ParticleSystemGeometryJob& geometry);

    /// The particle that is drawn as number i.
    uint32_t GetParticle(size_t i) const { return sortOrder.empty() ? uint32_t(i) : sortOrder[i]; }
    uint8_t* GetRecord(size_t particle) { return records.data() + particle * m_RecordSize; }

    const UVModule* sheet = nullptr;                 ///< null when all particles show the same frame
    uint32_t sheetChannels = 0;                      ///< a bit for each texture coordinate that changes with the frame
    dynamic_array<float> sheetFrames{kMemTempAlloc}; ///< numbers, with a fraction on the way to the next one
    dynamic_array<ColorRGBA32> colors{kMemTempAlloc};
    dynamic_array<uint32_t> sortOrder{kMemTempAlloc}; ///< empty: as they lie
    dynamic_array<uint8_t> records{kMemTempAlloc};    ///< see ParticleVertexLayout

private:
    void Sort(const ParticleSystemGeometryJob& geometry);
    void WriteParticleStreamRecords(const ParticleSystemGeometryJob& geometry);
    void WriteStream(const ParticleSystemGeometryJob& geometry, uint8_t stream, int offset);

    uint32_t m_RecordSize;
};

struct ParticleSortEntry
{
    uint32_t key;
    uint32_t particle;
};
/// Sorts the particles, the smallest key first.
void SortParticles(dynamic_array<ParticleSortEntry>& entries);

/// Computes the colour with which each particle is drawn. There is room for a multiple of 4.
void ComputeRenderColors(const ParticleSystemModules& modules, const ParticleBuffer& particles, bool convertsColors,
                         ColorRGBA32* colors);

/// Writes four vertices for each particle, in whole groups of four particles.
void WriteParticleQuads(const ParticleSystemGeometryJob& geometry, ParticlePrepass& prepass, void* vertices);

/// Writes all triangles of all meshes.
void WriteParticleMeshes(const ParticleSystemGeometryJob& geometry, ParticlePrepass& prepass, void* vertices,
                         void* indices, uint32_t indexSize);
/// Writes the data that the device needs of each particle: mesh by mesh.
void WriteParticleInstances(const ParticleSystemGeometryJob& geometry, ParticlePrepass& prepass, void* instances);

/// Writes the geometry in the form that the job asks for.
void GenerateParticleGeometry(const ParticleSystemGeometryJob& geometry, void* vertices, void* indices,
                              uint32_t indexSize);
