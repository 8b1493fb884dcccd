#pragma once

#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Math/Vector4f.h"

#include <span>

class Material;

/// When a custom render texture is painted, or gets its first contents. Scripts use the numbers.
enum CustomRenderTextureMode : int32_t
{
    kCustomTextureOnLoad = 0, ///< when it is loaded, and whenever one of its settings changes
    kCustomTextureRealtime = 1,
    kCustomTextureOnDemand = 2
};

enum CustomRenderTextureInitSource : int32_t
{
    kInitFromTextureAndColor,
    kInitFromMaterial
};

enum CustomRenderTextureZoneSpace : int32_t
{
    kZonesNormalized, ///< the texture goes from 0 to 1
    kZonesInPixels
};

/// A box of the texture that is painted. Scripts have the same struct.
struct UpdateZoneInfo
{
    static const char* GetTypeString() { return "UpdateZoneInfo"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    Vector3f updateZoneCenter = {0.5F, 0.5F, 0.5F};
    Vector3f updateZoneSize = {1.0F, 1.0F, 1.0F};
    float rotation = 0.0F;  ///< around the centre, in degrees
    int32_t passIndex = -1; ///< -1: the texture's
    bool needSwap = false;  ///< sees what the zones before it have painted. Needs a second buffer
};
static_assert(sizeof(UpdateZoneInfo) == 36);

/// A texture that a material paints, again and again if need be: rain on a window, a game of life.
///
///     texture->SetMaterial(ripples);
///     texture->SetUpdateMode(kCustomTextureRealtime);
///     texture->SetDoubleBuffered(true);   // the material reads what it painted last as "_SelfTexture2D"
///
/// CustomRenderTextureManager has it painted, after the textures that its materials read. Main thread only.
class CustomRenderTexture : public RenderTexture
{
    DECLARE_NATIVE_CLASS(CustomRenderTexture, RenderTexture, 86)
    DECLARE_OBJECT_TRANSFER()

public:
    CustomRenderTexture(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;

    // --- Settings ---

    Material* GetMaterial() const;
    void SetMaterial(Material* material);
    uint32_t GetShaderPass() const { return m_ShaderPass; }
    /// Needs a material. A number that it has no pass for stands for the first.
    void SetShaderPass(uint32_t pass);
    CustomRenderTextureMode GetUpdateMode() const { return m_UpdateMode; }
    void SetUpdateMode(CustomRenderTextureMode mode) { Change(m_UpdateMode, mode); }
    float GetUpdatePeriod() const { return m_UpdatePeriod; }
    /// The period is in seconds; 0 paints every frame.
    void SetUpdatePeriod(float period) { m_UpdatePeriod = period > 0.0F ? period : 0.0F; }
    uint32_t GetCubemapFaceMask() const { return m_CubemapFaceMask; }
    void SetCubemapFaceMask(uint32_t mask) { Change(m_CubemapFaceMask, mask); }

    CustomRenderTextureMode GetInitializationMode() const { return m_InitializationMode; }
    void SetInitializationMode(CustomRenderTextureMode mode) { Change(m_InitializationMode, mode); }
    CustomRenderTextureInitSource GetInitializationSource() const { return m_InitSource; }
    void SetInitializationSource(CustomRenderTextureInitSource source) { m_InitSource = source; }
    const ColorRGBAf& GetInitializationColor() const { return m_InitColor; }
    void SetInitializationColor(const ColorRGBAf& color) { Change(m_InitColor, color); }
    Texture* GetInitializationTexture() const { return m_InitTexture; }
    void SetInitializationTexture(Texture* texture) { m_InitTexture = texture; }
    Material* GetInitializationMaterial() const;
    /// Takes the place of the colour and the texture.
    void SetInitializationMaterial(Material* material);
    /// Returns null when the first contents come from the colour and the texture.
    Material* GetUsedInitializationMaterial() const;

    CustomRenderTextureZoneSpace GetUpdateZoneSpace() const { return m_UpdateZoneSpace; }
    void SetUpdateZoneSpace(CustomRenderTextureZoneSpace space);
    /// The zones that are painted. Without any, that is all of the texture.
    const dynamic_array<UpdateZoneInfo>& GetUpdateZones() const { return m_UpdateZones; }
    void SetUpdateZones(std::span<const UpdateZoneInfo> zones);
    bool GetWrapUpdateZones() const { return m_WrapUpdateZones; }
    /// Sets whether what reaches over an edge appears at the other side.
    void SetWrapUpdateZones(bool wrap) { m_WrapUpdateZones = wrap; }

    bool IsDoubleBuffered() const { return m_DoubleBuffered; }
    void SetDoubleBuffered(bool doubleBuffered) { m_DoubleBuffered = doubleBuffered; }
    /// Returns null before EnsureDoubleBufferConsistency.
    RenderTexture* GetDoubleBufferRenderTexture() const { return m_DoubleBufferTexture; }
    /// The second buffer is like the texture, or there is none.
    void EnsureDoubleBufferConsistency();

    // --- Painting, at the end of the frame ---

    void TriggerUpdate(int32_t count);
    void TriggerInitialization() { m_NeedsInitialization = true; }

    // --- For the manager, which paints it ---

    /// The zones of one pass that shaders get at once.
    struct ZoneBatch
    {
        static constexpr uint32_t kMaxZones = 16;
        uint32_t pass;
        bool needSwap;
        uint32_t count = 0;
        Vector4f centers[kMaxZones] = {};
        Vector4f sizesAndRotations[kMaxZones] = {};
        float zoneIndices[kMaxZones] = {}; ///< the bits are those of integers
    };
    dynamic_array<ZoneBatch> BuildBatches() const;

    /// The custom render textures that it is painted from.
    dynamic_array<CustomRenderTexture*> GetDependencies() const;
    bool NeedsInitialization() const { return m_NeedsInitialization; }
    int64_t GetRequestedUpdates() const { return m_RequestedUpdates; }
    /// Whether an update paints this face of a cube, or this slice of a volume.
    bool IsImageUpdated(int32_t image) const;
    void AdvanceTime(float deltaTime);
    /// Returns false when the device can't make it.
    bool PrepareForRendering();
    RenderTexture* GetRenderTarget() { return m_DoubleBuffered ? GetDoubleBufferRenderTexture() : this; }
    void CopyToDoubleBuffer();
    void CopyFromDoubleBuffer();
    void InitializationDone() { m_NeedsInitialization = false; }
    void UpdatesDone();
    /// Drops what was asked for: nothing is painted until somebody asks again.
    void DropRequests()
    {
        m_NeedsInitialization = false;
        m_RequestedUpdates = 0;
    }

protected:
    ~CustomRenderTexture() override;

private:
    template <class T>
    void Change(T& setting, const T& value)
    {
        if (setting == value)
            return;
        setting = value;
        SettingChanged();
    }
    void SettingChanged();
    void ConvertZonesTo(CustomRenderTextureZoneSpace space);
    Vector3f GetZoneSpaceSize() const; // of the whole texture

    void AddZone(dynamic_array<ZoneBatch>& batches, const UpdateZoneInfo& zone, const Vector3f& center,
                 uint32_t index) const;

    // Stored
    PPtr<Material> m_Material;
    CustomRenderTextureInitSource m_InitSource = kInitFromTextureAndColor;
    PPtr<Material> m_InitMaterial;
    ColorRGBAf m_InitColor = {1.0F, 1.0F, 1.0F, 1.0F};
    PPtr<Texture> m_InitTexture;
    CustomRenderTextureMode m_UpdateMode = kCustomTextureOnLoad;
    CustomRenderTextureMode m_InitializationMode = kCustomTextureOnDemand;
    CustomRenderTextureZoneSpace m_UpdateZoneSpace = kZonesNormalized;
    CustomRenderTextureZoneSpace m_CurrentUpdateZoneSpace = kZonesNormalized; // that of the stored zones
    dynamic_array<UpdateZoneInfo> m_UpdateZones{kMemTexture};
    float m_UpdatePeriod = 0.0F;
    uint32_t m_ShaderPass = 0;
    uint32_t m_CubemapFaceMask = 0xFFFFFFFF;
    bool m_DoubleBuffered = false;
    bool m_WrapUpdateZones = false;

    PPtr<RenderTexture> m_DoubleBufferTexture;
    RenderTextureDesc m_DoubleBufferDesc; // that was wanted; the device may have made something else of it
    float m_UpdateTimer = 0.0F;
    int64_t m_RequestedUpdates = 0;
    bool m_NeedsInitialization = false;
};
