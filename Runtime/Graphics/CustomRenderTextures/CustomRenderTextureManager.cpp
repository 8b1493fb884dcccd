#include "Runtime/Graphics/CustomRenderTextures/CustomRenderTextureManager.h"

#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/CustomRenderTextures/CustomRenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"
#include "Runtime/Shaders/RuntimeShader/SubShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <algorithm>

static ProfilerMarker s_Update("CustomRenderTextures.Update", kProfilerRender);

CustomRenderTextureManager& GetCustomRenderTextureManager()
{
    static CustomRenderTextureManager s_Manager;
    [[maybe_unused]] static const bool s_IsRegistered =
        (GlobalCallbacks::Get().gfxResourcesRecreated.Register([] { s_Manager.PaintAllAnew(); }), true);
    return s_Manager;
}

namespace
{
const FastPropertyName s_Centers("CustomRenderTextureCenters");
const FastPropertyName s_SizesAndRotations("CustomRenderTextureSizesAndRotations");
const FastPropertyName s_ZoneIndices("CustomRenderTexturePrimitiveIDs");
const FastPropertyName s_Parameters("CustomRenderTextureParameters");
const FastPropertyName s_Info("_CustomRenderTextureInfo");

bool HasGrabPass(const Material& material)
{
    const Shader* shader = material.GetShader();
    const RuntimeShader* runtime = shader ? shader->GetRuntimeShader() : nullptr;
    for (uint32_t i = 0; runtime && i < runtime->GetSubShaderCount(); ++i)
        for (const auto& entry : runtime->GetSubShader(i).GetPasses())
            if (entry.pass->GetType() == kPassTypeGrab)
                return true;
    return false;
}

void InvokeForScripts(ScriptingMethodPtr method, CustomRenderTexture& texture)
{
    if (!method)
        return;
    ScriptingInvocation invocation(method);
    invocation.AddObject(GetOrCreateScriptingWrapper(&texture));
    invocation.Invoke();
}

void SetPlace(Material& material, const CustomRenderTexture& texture, int32_t index)
{
    const auto depth = float(texture.GetDescriptor().volumeDepth);
    material.SetVector(s_Info, {float(texture.GetDataWidth()), float(texture.GetDataHeight()), depth, float(index)});
    material.SetVector(s_Parameters, {texture.GetUpdateZoneSpace() == kZonesInPixels ? 1.0F : 0.0F,
                                      float(index) / depth, texture.GetDimension() == kTexDim3D ? 1.0F : 0.0F, 0.0F});
}

using TextureList = dynamic_array<CustomRenderTexture*>;

/// Puts textures behind those that they read, and the others into the order of their numbers.
class DependencyOrder
{
public:
    explicit DependencyOrder(const TextureList& textures) : m_Textures(textures)
    {
        TextureList byNumber = textures;
        std::ranges::sort(byNumber, {},
                          [](const CustomRenderTexture* texture)
                          { return std::pair(!texture->GetDependencies().empty(), texture->GetTextureID()); });
        for (CustomRenderTexture* texture : byNumber)
            Visit(texture);
    }

    const TextureList& GetSorted() const { return m_Sorted; }
    /// Textures of the list read each other.
    bool HasCycle() const { return m_HasCycle; }

private:
    void Visit(CustomRenderTexture* texture)
    {
        const auto open = std::ranges::find(m_Path, texture);
        if (open != m_Path.end())
            m_HasCycle |= std::all_of(open, m_Path.end(), [&](auto* member) { return contains(m_Textures, member); });
        if (contains(m_Visited, texture))
            return;
        m_Visited.push_back(texture);
        m_Path.push_back(texture);
        for (CustomRenderTexture* dependency : texture->GetDependencies())
            Visit(dependency);
        m_Path.pop_back();
        if (contains(m_Textures, texture))
            m_Sorted.push_back(texture);
    }

    const TextureList& m_Textures;
    TextureList m_Visited{kMemTempAlloc};
    TextureList m_Path{kMemTempAlloc}; // from the first to the one that is being visited
    TextureList m_Sorted{kMemTempAlloc};
    bool m_HasCycle = false;
};

/// Gives the textures that are wanted, ready to be drawn.
TextureList PrepareTextures(const TextureList& textures, bool (*isWanted)(const CustomRenderTexture&),
                            const char* cycleWarning)
{
    TextureList wanted(kMemTempAlloc);
    for (CustomRenderTexture* texture : textures)
    {
        if (!isWanted(*texture))
            continue;
        if (texture->PrepareForRendering())
            wanted.push_back(texture);
        else
            texture->DropRequests(); // else the window would be painted
    }
    const DependencyOrder order(wanted);
    if (!order.HasCycle())
        return order.GetSorted();
    LogWarning(cycleWarning);
    return wanted;
}

/// Calls function(image) with each face or slice as what is drawn into.
template <class Function>
void ForEachImage(const CustomRenderTexture& texture, RenderTexture* target, Function function)
{
    const bool isCube = texture.GetDimension() == kTexDimCube;
    const int32_t count = isCube ? 6 : texture.GetDimension() == kTexDim2D ? 1 : texture.GetDescriptor().volumeDepth;
    for (int32_t image = 0; image < count; ++image)
    {
        RenderTexture::SetActive(target, 0, isCube ? image : -1, isCube ? 0 : image);
        function(image);
    }
}
} // namespace

// --- Textures come and go ---

void CustomRenderTextureManager::Register(CustomRenderTexture& texture)
{
    if (!contains(m_NewTextures, &texture))
        m_NewTextures.push_back(&texture);
}

void CustomRenderTextureManager::Unregister(CustomRenderTexture& texture)
{
    const bool isNew = erase(m_NewTextures, &texture) != 0;
    if (erase(m_Textures, &texture) != 0 && !isNew)
        InvokeForScripts(GetCoreScriptingClasses().CustomRenderTextureManager_InvokeOnTextureUnloaded_Internal,
                         texture);
}

void CustomRenderTextureManager::Activate(CustomRenderTexture& texture)
{
    if (contains(m_Textures, &texture))
        return;
    const Material* material = texture.GetMaterial();
    const Material* initMaterial = texture.GetInitializationMaterial();
    const auto refuse = [&](const char* message, const Material& refused)
    { LogError(message, refused.GetName(), texture.GetName()); };
    if (material && !(material->GetShader() && material->GetShader()->IsSupported()))
        return refuse("Material %s used in Custom Render Texture %s has an unsupported or invalid shader. Texture will "
                      "not be rendered.",
                      *material);
    if (material && HasGrabPass(*material))
        return refuse("Material %s used in Custom Render Texture %s uses Grab Pass which is not allowed with Custom "
                      "Render Texture. Texture will not be rendered.",
                      *material);
    if (initMaterial && HasGrabPass(*initMaterial))
        return refuse("Initialization Material %s used in Custom Render Texture %s uses Grab Pass which is not allowed "
                      "with Custom Render Texture. Texture will not be rendered.",
                      *initMaterial);

    if (texture.GetInitializationMode() == kCustomTextureOnLoad)
        texture.TriggerInitialization();
    if (texture.GetUpdateMode() == kCustomTextureOnLoad && texture.GetRequestedUpdates() == 0)
        texture.TriggerUpdate(1);
    m_Textures.push_back(&texture);
    InvokeForScripts(GetCoreScriptingClasses().CustomRenderTextureManager_InvokeOnTextureLoaded_Internal, texture);
}

void CustomRenderTextureManager::PaintAllAnew()
{
    for (CustomRenderTexture* texture : m_Textures)
    {
        texture->TriggerInitialization();
        texture->TriggerUpdate(1);
    }
}

// --- Painting ---

void CustomRenderTextureManager::Update()
{
    const int64_t frame = GetTimeManager().GetFrameCount();
    if (frame == m_LastFrame)
        return;
    m_LastFrame = frame;
    const ProfilerMarker::AutoSample sample(s_Update);

    while (!m_NewTextures.empty()) // scripts that hear of it may add and remove others
    {
        CustomRenderTexture* texture = m_NewTextures.front();
        m_NewTextures.erase(m_NewTextures.begin());
        Activate(*texture);
    }
    if (m_Textures.empty() || GetGraphicsSettings().m_DisableBuiltinCustomRenderTextureUpdate)
        return;
    for (CustomRenderTexture* texture : m_Textures)
        texture->AdvanceTime(GetTimeManager().GetDeltaTime());

    RenderTexture* previousTarget = RenderTexture::GetActive();
    InitializeTextures();
    UpdateTextures();
    RenderTexture::SetActive(previousTarget);
}

void CustomRenderTextureManager::InitializeTextures()
{
    for (CustomRenderTexture* texture : PrepareTextures(
             m_Textures, [](const CustomRenderTexture& texture) { return texture.NeedsInitialization(); },
             "Custom Render Textures contain a cyclic dependency. Initiliaze order will not be sorted"))
    {
        const auto draw = [&](RenderTexture& target)
        { ForEachImage(*texture, &target, [&](int32_t image) { DrawInitialization(*texture, target, image); }); };
        draw(*texture);
        if (texture->IsDoubleBuffered())
            draw(*texture->GetRenderTarget());
        texture->InitializationDone();
    }
}

void CustomRenderTextureManager::DrawInitialization(CustomRenderTexture& texture, RenderTexture& target, int32_t image)
{
    // A blit may activate the target again.
    const bool isCube = texture.GetDimension() == kTexDimCube;
    const Graphics::BlitOptions intoTarget = {
        .pass = 0, .flags = 0, .destinationSlice = isCube ? 0 : image, .cubeFace = isCube ? image : -1};
    if (Material* material = texture.GetUsedInitializationMaterial())
    {
        SetPlace(*material, texture, image);
        Graphics::Blit(nullptr, &target, *material, intoTarget);
        return;
    }
    const Texture* source = texture.GetInitializationTexture();
    if (!source)
    {
        GetGfxDevice()->Clear(kGfxClearColor, texture.GetInitializationColor(), 1.0F, 0);
        return;
    }
    if (!m_CopyMaterial)
        if (Shader* shader = GetShaderNameRegistry().FindShader("Hidden/BlitCopy"))
            m_CopyMaterial = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
    if (Material* material = m_CopyMaterial)
    {
        material->SetColor(FastPropertyName("_Color"), texture.GetInitializationColor());
        material->SetTexture(FastPropertyName("_MainTex"), source);
        Graphics::Blit(nullptr, &target, *material, intoTarget);
    }
}

void CustomRenderTextureManager::UpdateTextures()
{
    for (CustomRenderTexture* texture : PrepareTextures(
             m_Textures, [](const CustomRenderTexture& texture) { return texture.GetRequestedUpdates() > 0; },
             "Custom Render Textures contain a cyclic dependency. Update order will not be sorted."))
    {
        Material* material = texture->GetMaterial();
        texture->CopyToDoubleBuffer(); // scripts may have painted on it
        for (int64_t i = 0; material && i < texture->GetRequestedUpdates(); ++i)
        {
            if (i > 0)
                texture->CopyFromDoubleBuffer();
            ForEachImage(*texture, texture->GetRenderTarget(),
                         [&](int32_t image)
                         {
                             if (texture->IsImageUpdated(image))
                                 DrawUpdate(*texture, *material, image);
                         });
        }
        texture->CopyFromDoubleBuffer(); // or others would see the last update only with the next
        texture->UpdatesDone();
    }
}

void CustomRenderTextureManager::DrawUpdate(CustomRenderTexture& texture, Material& material, int32_t image)
{
    static const std::pair<FastPropertyName, TextureDimension> s_SelfTextures[] = {
        {FastPropertyName("_SelfTexture2D"), kTexDim2D},
        {FastPropertyName("_SelfTexture3D"), kTexDim3D},
        {FastPropertyName("_SelfTextureCube"), kTexDimCube}};
    GetGfxDevice()->SetViewport({0, 0, texture.GetDataWidth(), texture.GetDataHeight()});
    SetPlace(material, texture, image);
    for (const auto& [name, dimension] : s_SelfTextures)
        material.SetTexture(name,
                            texture.IsDoubleBuffered() && texture.GetDimension() == dimension ? &texture : nullptr);

    bool isFirst = true;
    for (const CustomRenderTexture::ZoneBatch& batch : texture.BuildBatches())
    {
        if (batch.needSwap && !isFirst)
            texture.CopyFromDoubleBuffer();
        isFirst = false;
        constexpr uint32_t kCount = CustomRenderTexture::ZoneBatch::kMaxZones;
        material.SetArray(s_Centers, kShaderPropVector, batch.centers, kCount);
        material.SetArray(s_SizesAndRotations, kShaderPropVector, batch.sizesAndRotations, kCount);
        material.SetArray(s_ZoneIndices, kShaderPropFloat, batch.zoneIndices, kCount);
        if (material.SetPass(int32_t(batch.pass)) != Material::kCannotBeSet)
            GetGfxDevice()->DrawProcedural(kPrimitiveTriangles, 6 * batch.count, 1);
    }
}
