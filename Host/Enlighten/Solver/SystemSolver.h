#pragma once

#include "Host/Enlighten/CpuSystem.h"
#include "Host/Enlighten/Solver/LightReceiver.h"
#include "Host/Enlighten/Solver/Scene.h"

#include <vector>

namespace Enlighten
{
/// The light of a system. Its points shine with what they reflect and with their own glow; its lightmap receives what
/// other points and the environment send; and what the lightmap has received, the points reflect the next time.
///
/// An update takes two steps, each with a part that several threads share:
///
///     if (solver.BeginShining(scene)) solver.ShinePoints(...), solver.EndShining(scene);
///     if (solver.BeginReceiving(scene)) solver.ReceiveRows(...), solver.EndReceiving();
class SystemSolver
{
public:
    // These read the data. They return false when the data are of another make, or don't fit together.
    bool Read(const InputWorkspace& workspace, const PrecomputedVisibilityData* visibility);
    bool ReadLightmap(const RadSystemCore& core, IGpuTexture* const (&textures)[kOutputCount],
                      const UpdateManagerProperties& properties);

    const GeoGuid& GetGuid() const { return m_Guid; }
    void SetEnvironment(const GeoGuid& environment) { m_Receiver.SetEnvironment(environment); }
    void SetMaterialInput(const AlbedoBuffer* albedo, const EmissiveBuffer* emissive);
    void Refresh();

    size_t GetPointCount() const { return m_Points.size(); }
    uint32_t GetRowCount() const { return m_Height; }
    Scene::Source GetSource() const { return {m_Light, m_LightVersion}; }
    bool HasOutput(SystemOutput output) const { return m_HasReceived && m_Textures[output]; }

    /// Begins the first step. Returns false when nothing has changed.
    bool BeginShining(const Scene& scene);
    void ShinePoints(const Scene& scene, size_t begin, size_t end);
    void EndShining(Scene& scene);

    bool BeginReceiving(const Scene& scene);
    void ReceiveRows(const UpdateManagerWorkerProperties& properties, uint32_t begin, uint32_t end);
    void EndReceiving();

    uint32_t requiredUpdates = 0;
    bool isConverged = true;

private:
    void WriteDirection(uint32_t target, uint32_t* texel) const;

    GeoGuid m_Guid;
    std::span<const SurfacePoint> m_Points;
    Visibility m_Visibility;
    // For each point:
    std::vector<Color> m_Albedo, m_Glow;
    std::vector<Color> m_Direct;   // the light that lamps would throw on it if it were white
    std::vector<Color> m_Light;    // the light that it sends to other systems
    std::vector<Color> m_NewLight; // the light that it would send now: only a visible difference is passed on
    uint64_t m_LightVersion = 0;
    uint64_t m_LightsVersion = ~0ULL; // the version of the scene's lights that was last looked at
    bool m_MustLight = false;
    bool m_MustShine = true;
    bool m_MustPublish = true; // m_NewLight is passed on, however small the difference

    LightReceiver m_Receiver;
    std::vector<Color> m_Received; // by the lightmap, row by row
    uint32_t m_Width = 0, m_Height = 0;
    IGpuTexture* m_Textures[kOutputCount] = {};
    OutputFormat m_Format = kOutputRGBM;
    bool m_HasReceived = false;
};
} // namespace Enlighten
