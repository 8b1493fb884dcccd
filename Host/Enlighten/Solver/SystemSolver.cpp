/*
 * Works out the light of one system in turns: its points shine with glow and reflected light, the
 * lightmap receives what others send, and the points reflect that in the next update. Read must
 * come before ReadLightmap, which checks the lightmap against the points and guid that Read has
 * stored. In each step a Begin says whether there is work, a middle part is shared by rows or
 * points, and an End draws the conclusions once all parts are done. isConverged tells whether
 * another update may still bring something.
 */
#include "Host/Enlighten/Solver/SystemSolver.h"

#include "Host/Enlighten/Solver/MaterialTables.h"
#include "Host/Enlighten/Solver/OutputEncoding.h"

#include <algorithm>
#include <cmath>

namespace Enlighten
{
// Loading

static bool IsSound(const SurfacePoint& point)
{
    const auto isFinite = [](float value) { return std::isfinite(value); };
    return std::ranges::all_of(point.position, isFinite) && std::ranges::all_of(point.normal, isFinite);
}

// The points and distances are views into the given blocks, not copies, so the blocks must outlive
// the solver.
bool SystemSolver::Read(const InputWorkspace& workspace, const PrecomputedVisibilityData* visibility)
{
    TableReader reader(workspace.blocks[0], kInputPoints);
    m_Points = reader.Take<SurfacePoint>(reader.GetCount(0));
    if (!reader.IsComplete() || m_Points.empty() || !std::ranges::all_of(m_Points, IsSound))
        return false;
    if (visibility)
    {
        // Keeps the product below within 64 bits: 2^32 points * 6 * 256 * 256 is about 1.7e15. An
        // unlimited size could wrap around to a small count that seems to fit.
        constexpr uint32_t kLargestFace = 256;
        TableReader distances(visibility->GetBytes(), visibility->length, kVisibility);
        m_Visibility.faceSize = distances.GetCount(1);
        if (m_Visibility.faceSize > kLargestFace)
            return false;
        m_Visibility.distances =
            distances.Take<float>(uint64_t(distances.GetCount(0)) * 6 * m_Visibility.faceSize * m_Visibility.faceSize);
        // LightPoint finds the distances by the index of the point, so each point needs its own
        // row.
        if (!distances.IsComplete() || distances.GetCount(0) != m_Points.size())
            return false;
    }
    m_Guid = workspace.guid;
    for (std::vector<Color>* colors : {&m_Albedo, &m_Glow, &m_Direct, &m_Light, &m_NewLight})
        colors->assign(m_Points.size(), Color{});
    return true;
}

bool SystemSolver::ReadLightmap(const RadSystemCore& core, IGpuTexture* const (&textures)[kOutputCount],
                                const UpdateManagerProperties& properties)
{
    // 16384 * 16384 is 2^28, so the texel count can't overflow 32 bits.
    constexpr int32_t kLargest = 16384;
    if (core.guid != m_Guid || core.outputWidth <= 0 || core.outputWidth > kLargest || core.outputHeight <= 0 ||
        core.outputHeight > kLargest)
        return false;
    const uint32_t texelCount = uint32_t(core.outputWidth) * uint32_t(core.outputHeight);
    const auto isThere = [=](const SurfacePoint& point)
    { return point.texel == SurfacePoint::kNoTexel || point.texel < texelCount; };
    if (!m_Receiver.Read(core.blocks[0], core.blocks[2], texelCount) || !std::ranges::all_of(m_Points, isThere))
        return false;

    const uint32_t formats[] = {properties.outputFormat == kOutputRGB9E5 ? kTexelRGB9E5 : kTexelRGBA8, kTexelRGBA8};
    for (const SystemOutput output : {kIrradiance, kDirectionality})
    {
        if (output == kDirectionality && !properties.hasDirectionality)
            continue;
        if (!textures[output] || !textures[output]->GetUpdater()->HasFormat(formats[output]))
        {
            Geo::ReportError("SetGpuTexture: incompatible texture format");
            return false;
        }
        m_Textures[output] = textures[output];
    }
    m_Format = properties.outputFormat;
    m_Width = uint32_t(core.outputWidth);
    m_Height = uint32_t(core.outputHeight);
    m_Received.assign(texelCount, Color{});
    isConverged = false;
    return true;
}

// --- What its surfaces are made of ---

static void Copy(const PointColors* from, std::vector<Color>& to)
{
    // Null, or a buffer of another size, leaves the old colours as they are. So albedo or glow can
    // be changed alone.
    if (from && from->count == to.size())
        std::ranges::copy(from->GetColors(), to.begin());
}

void SystemSolver::SetMaterialInput(const AlbedoBuffer* albedo, const EmissiveBuffer* emissive)
{
    Copy(albedo, m_Albedo);
    Copy(emissive, m_Glow);
    // The lamps needn't be looked at again: m_Direct holds for a white surface, and ShinePoints
    // multiplies it by the albedo.
    m_MustShine = true;
}

void SystemSolver::Refresh()
{
    m_MustShine = true;
    m_MustPublish = true;
    m_Receiver.Refresh();
}

// --- Sending light ---

bool SystemSolver::BeginShining(const Scene& scene)
{
    m_MustLight = m_LightsVersion != scene.lightsVersion;
    m_LightsVersion = scene.lightsVersion;
    // Only a first assumption: EndShining and EndReceiving take it back when light has changed.
    isConverged = true;
    return m_MustLight || m_MustShine;
}

// Writes only the entries from begin to end and leaves m_Received alone, so threads need no lock
// as long as their ranges don't overlap.
void SystemSolver::ShinePoints(const Scene& scene, size_t begin, size_t end)
{
    constexpr float kMostReflected = 0.97F; // else light could grow without end
    const Color most = {kMostReflected, kMostReflected, kMostReflected, 0};
    for (size_t i = begin; i < end; ++i)
    {
        if (m_MustLight)
            m_Direct[i] = LightPoint(m_Points[i], i, m_Visibility, scene.lights);
        Color light = m_Glow[i] + m_Albedo[i] * m_Direct[i];
        // One comparison sorts out both points without a texel, as kNoTexel is larger than any
        // size here, and systems without a lightmap, where the size is 0.
        if (m_Points[i].texel < m_Received.size())
        {
            const Color reflected = m_Albedo[i] * scene.workerProperties.bounceScale;
            light += (reflected < most ? reflected : most) * m_Received[m_Points[i].texel];
        }
        m_NewLight[i] = Limit(light);
    }
}

/// Whether another light is worth the work of everything that it shines on.
static bool IsVisiblyDifferent(Color before, Color now, float threshold)
{
    // Darker light is judged as if it were this bright. With a threshold of 0.01, a light of 2 may
    // change by 0.02, and black by 0.01 * 0.001 = 1e-5.
    constexpr float kDarkest = 1e-3F;
    constexpr float kFinest = 1e-4F; // else rounding alone could keep the solver busy
    const Color difference = now - before;
    const float allowed = std::max(std::max(threshold, kFinest) * std::max(GetBrightest(before), kDarkest), 1e-6F);
    return GetBrightest(difference > 0.0F ? difference : -difference) > allowed;
}

void SystemSolver::EndShining(Scene& scene)
{
    const float threshold = scene.workerProperties.updateThreshold / 100;
    m_MustShine = false;
    bool isDifferent = m_MustPublish;
    for (size_t i = 0; i < m_Light.size() && !isDifferent; ++i)
        isDifferent = IsVisiblyDifferent(m_Light[i], m_NewLight[i], threshold);
    m_MustPublish = false;
    // m_Light stays what was last passed on, and the next comparison is with that. So small
    // changes add up until they are visible.
    if (!isDifferent)
        return;
    // The old light ends up in m_NewLight, so the next ShinePoints calls must cover all points, or
    // old values would be passed on.
    m_Light.swap(m_NewLight);
    m_LightVersion = scene.GetNextVersion();
    isConverged = m_Received.empty();
}

// --- Receiving light ---

bool SystemSolver::BeginReceiving(const Scene& scene)
{
    return !m_Received.empty() && m_Receiver.Collect(scene);
}

void SystemSolver::ReceiveRows(const UpdateManagerWorkerProperties& properties, uint32_t begin, uint32_t end)
{
    // Gives null when there is no texture or no memory to write to. m_Received is filled all the
    // same, so the bounces go on unseen.
    const auto getRow = [this](SystemOutput output, uint32_t y) -> uint32_t*
    {
        IGpuTextureUpdater* const updater = m_Textures[output] ? m_Textures[output]->GetUpdater() : nullptr;
        void* const texels = updater ? updater->GetData() : nullptr;
        return texels
                   ? reinterpret_cast<uint32_t*>(static_cast<std::byte*>(texels) + size_t(y) * updater->GetRowPitch())
                   : nullptr;
    };
    for (uint32_t y = begin; y < end; ++y)
    {
        for (uint32_t target = y * m_Width; target < (y + 1) * m_Width; ++target)
            m_Received[target] = m_Receiver.Sum(target);
        if (uint32_t* const texels = getRow(kIrradiance, y))
            for (uint32_t x = 0; x < m_Width; ++x)
            {
                // The scale applies only to what is shown. m_Received stays unscaled, as the
                // points reflect it.
                const Color shown = Limit(m_Received[y * m_Width + x] * properties.indirectOutputScale);
                texels[x] = m_Format == kOutputRGB9E5 ? EncodeRGB9E5(shown) : EncodeRGBM(shown);
            }
        if (uint32_t* const texels = getRow(kDirectionality, y))
            for (uint32_t x = 0; x < m_Width; ++x)
                WriteDirection(y * m_Width + x, texels + x);
    }
}

/// The mean of all directions, each as strong as its light.
void SystemSolver::WriteDirection(uint32_t target, uint32_t* texel) const
{
    Color sum = {};
    // Not 0, so that the division below gives 0 in the dark. A lone ray with 127 on one axis and a
    // luminance of 2 gives 254 / 256, about 0.99.
    float light = 1e-9F;
    m_Receiver.ForEachRay(
        target,
        [&](const LightReceiver::Ray& ray)
        {
            const float luminance = GetLuminance(ray.light);
            sum += Color{float(ray.direction[0]), float(ray.direction[1]), float(ray.direction[2]), 0} * luminance;
            light += luminance;
        });
    *texel = EncodeDirection(sum / (128 * light));
}

void SystemSolver::EndReceiving()
{
    m_HasReceived = true;
    m_MustShine = true; // it reflects what it has received
    isConverged = false;
}
} // namespace Enlighten
