/*
 * Draws objects flat into a lightmap-sized texture with their shaders' meta passes and brings the
 * picture back to the CPU. RenderMetaPass waits for it, RenderMetaPassAsync starts a readback and
 * lends the texture to the caller. In both, a MetaPassTarget sets up the device and its destructor
 * restores it; its Draw holds MetaPassConstants while MetaPassDrawing goes through the objects.
 * The target has to be gone before its texture returns to the pool, hence the inner blocks.
 */
#include "Modules/GlobalIllumination/Inputs/MetaPass.h"

#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/Rendering/DeviceFrameScope.h"
#include "Runtime/Camera/Rendering/SavedCameraRenderState.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"

static const FastPropertyName s_VertexControl("quarn_MetaVertexControl"),
    s_FragmentControl("quarn_MetaFragmentControl"), s_OneOverOutputBoost("quarn_OneOverOutputBoost"),
    s_MaxOutputValue("quarn_MaxOutputValue"), s_UseLinearSpace("quarn_UseLinearSpace");

// Searches from the last pass to the first, so the last of several meta passes wins. The result is
// -1 without a shader, and also without such a pass: the count is made signed first, so 0 passes
// start at -1 and skip the loop.
int32_t FindMetaPass(const Material& material)
{
    const Shader* shader = material.GetShader();
    const RuntimeShader* runtime = shader ? shader->GetRuntimeShader() : nullptr;
    if (!runtime)
        return -1;
    const SubShader& subShader = runtime->GetActiveSubShader();
    auto pass = int32_t(subShader.GetPassCount()) - 1;
    while (pass >= 0 && subShader.GetPass(uint32_t(pass)).GetLightMode() != kLightModeMeta)
        --pass;
    return pass;
}

namespace
{
/// Sets the constants that shaders read, as long as it lives.
class MetaPassConstants
{
public:
    explicit MetaPassConstants(MetaPassOutput output)
    {
        constexpr float kMaxOutputValue = 0.97F;
        ShaderPropertySheet& sheet = GetGlobalShaderProperties().sheet;
        sheet.SetVector(s_VertexControl, Vector4f(0, 1, 0, 0));
        // The comparisons become 1 or 0, so exactly one of the first two components is set and
        // tells the shader which output is wanted.
        sheet.SetVector(s_FragmentControl, Vector4f(output == kMetaAlbedo, output == kMetaEmission, 0, 0));
        // Shaders get the reciprocal: a boost of 2 is passed as 0.5.
        sheet.SetFloat(s_OneOverOutputBoost, 1 / GetLightingSettings()->GetAlbedoBoost());
        sheet.SetFloat(s_MaxOutputValue, kMaxOutputValue);
        sheet.SetFloat(s_UseLinearSpace, GetActiveColorSpace() == kLinearColorSpace);
    }
    MetaPassConstants(const MetaPassConstants&) = delete;
    ~MetaPassConstants()
    {
        // These sheets are global, and later draws read them as well. Just the two controls are
        // cleared; the other values stay until the next meta pass sets them.
        for (const FastPropertyName& control : {s_VertexControl, s_FragmentControl})
            GetGlobalShaderProperties().sheet.SetVector(control, Vector4f(0, 0, 0, 0));
    }
};

/// Draws surfaces into whatever is the target.
class MetaPassDrawing
{
public:
    MetaPassDrawing(GfxDevice& device, MetaPassOutput output)
        : m_Device(device), m_Output(output), m_DefaultMaterial(Material::GetDefaultMaterial())
    {
    }

    void Draw(const MetaPassObject& object)
    {
        BuiltinShaderParams& constants = m_Device.GetBuiltinParams();
        // Both kinds of lightmap coordinates get the same placing, whichever of them the shader
        // reads. It has to be set again for each object, before its draw.
        constants.SetVector(kShaderVecLightmapST, object.lightmapScaleOffset);
        constants.SetVector(kShaderVecDynamicLightmapST, object.lightmapScaleOffset);
        if (object.renderer)
            DrawRenderer(*object.renderer);
        else if (object.terrain)
            DrawTerrain(*object.terrain, object.terrainPart);
    }

private:
    void DrawRenderer(const MeshRenderer& renderer)
    {
        DrawMeshData mesh;
        Mesh* const found = renderer.GetSharedMesh();
        // A renderer without a mesh, or with one that can't give its data, is left out silently;
        // the others are still drawn.
        if (!found ||
            !found->GetDrawData(mesh, renderer.GetAdditionalVertexStreams(), renderer.GetEnlightenVertexStream()))
            return;
        const RendererData& data = renderer.GetRendererData();
        m_Device.SetWorldMatrixAndType(data.worldMatrix, data.transformType, nullptr);
        // In a static batch, the renderer owns a run of the shared mesh's submeshes, and further
        // materials draw the last of them again. With a first submesh of 5, two submeshes and
        // three materials, the draws use 5, 6 and 6. Outside a batch the count is 0, and material
        // i simply takes submesh i after the first.
        const uint32_t batchCount = data.staticBatchSubMeshCount;
        for (int32_t i = 0; i < renderer.GetMaterialCount(); ++i)
            if (Material* material = renderer.FindMaterial(i))
                DrawSubMesh(mesh,
                            data.staticBatchFirstSubMesh + (batchCount > 0 ? std::min(uint32_t(i), batchCount - 1) : i),
                            *material, renderer);
    }

    void DrawTerrain(const Object& terrain, const Vector4f& part)
    {
        TerrainMetaPass ground;
        DrawMeshData mesh;
        const TerrainModuleInterface* terrains = GetTerrainModuleInterface();
        // The terrain is asked anew here, since GetMetaPassObject kept just the placing. The order
        // matters: ground.mesh may be used only once GetMetaPass has succeeded.
        if (!terrains || !terrains->GetMetaPass(terrain, ground) || !ground.mesh->GetDrawData(mesh))
            return;
        m_Device.SetWorldMatrix(ground.localToWorld);
        // Lets the texture show this chunk's part of the terrain, with the scale in x and y and
        // the offset in z and w.
        ground.material->SetTextureScaleAndOffset(ground.texture, Vector2f(part.x, part.y), Vector2f(part.z, part.w));
        DrawSubMesh(mesh, 0, *ground.material, terrain);
        // Put back at once, as the scale and offset are stored in the material and would otherwise
        // carry over to its next use.
        ground.material->SetTextureScaleAndOffset(ground.texture, Vector2f(1, 1), Vector2f(0, 0));
    }

    void DrawSubMesh(const DrawMeshData& mesh, uint32_t subMesh, Material& ownMaterial, const Object& object)
    {
        Material* material = &ownMaterial;
        int32_t pass = FindMetaPass(ownMaterial);
        // A material without a meta pass is replaced by the default one, so that the surface still
        // covers its texels. The message names the object's own material, as that is the one to
        // change.
        if (pass < 0 && m_DefaultMaterial)
        {
            material = m_DefaultMaterial;
            pass = FindMetaPass(*material);
        }
        if (pass < 0)
            return PrintfConsole(
                "GI: material '%s' does not have Meta pass, and could not find default material. Object "
                "'%s' will not be affecting GI.\n",
                ownMaterial.GetName(), object.GetName());
        // Asks the material that is really drawn, which may be the default one. What is skipped
        // keeps the black of the clear, so it adds no light.
        if (m_Output == kMetaEmission && !GlowsInRealtime(*material))
            return;
        // Has to come before the vertex buffers are set up, because its result tells which
        // channels of the mesh the shader reads.
        const uint32_t channels = material->SetPass(pass);
        if (channels == Material::kCannotBeSet)
        {
            LogErrorObject(object.GetInstanceID(),
                           "GI: Setting up material '%s' failed. Does your shader have compilation errors? Object '%s' "
                           "will not be affecting GI.",
                           material->GetName(), object.GetName());
            return;
        }
        const DrawBuffersRange range = PrepareSubMeshDraw(m_Device, mesh, subMesh);
        DrawVertexBuffers(m_Device, mesh, channels).Draw(&range, 1);
    }

    static bool GlowsInRealtime(const Material& material)
    {
        constexpr uint32_t kRealtimeEmissive = 1, kEmissiveIsBlack = 4;
        // The first flag must be set and the third must not: 1 and 3 pass, while 5 gives 5 and 2
        // gives 0, so both fail.
        return (material.GetLightmapFlags() & (kRealtimeEmissive | kEmissiveIsBlack)) == kRealtimeEmissive;
    }

    GfxDevice& m_Device;
    const MetaPassOutput m_Output;
    Material* const m_DefaultMaterial;
};

GraphicsFormat ChooseTargetFormat(MetaPassOutput output)
{
    if (output == kMetaEmission)
        return kFormatRGBA16_SFloat;
    // In linear colour space, the sRGB format spends the 8 bits more evenly to the eye. If the
    // device can't render to the wanted format, its default one steps in; emission has no such
    // fallback.
    const GraphicsFormat format = GetActiveColorSpace() == kLinearColorSpace ? kFormatRGBA8_SRGB : kFormatRGBA8_UNorm;
    const GraphicsCaps& caps = GetGraphicsCaps();
    return caps.IsFormatSupported(format, kUsageRender) ? format : caps.GetDefaultGraphicsFormat(kDefaultFormatLDR);
}

/// A texture with the objects on it. While it lives, it is what the device draws into.
class MetaPassTarget
{
public:
    MetaPassTarget(MetaPassOutput output, uint32_t width, uint32_t height)
        : m_Texture(RenderBufferManager::Get()->GetTempBuffer(int32_t(width), int32_t(height), kFormatNone,
                                                              ChooseTargetFormat(output)))
        , m_Device(*GetGfxDevice())
        , m_Frame(m_Device)
        , m_SavedState(m_Device)
        , m_Output(output)
    {
        if (m_Texture)
            m_Texture->SetName(output == kMetaEmission ? "MetaPassRenderBuffer[Emissive]"
                                                       : "MetaPassRenderBuffer[Albedo]");
    }
    MetaPassTarget(const MetaPassTarget&) = delete;

    /// Returns false when the device can't. `invert` turns the picture upside down.
    bool Draw(const dynamic_array<MetaPassObject>& objects, bool invert)
    {
        // Checked before any state is touched, so a failed call has nothing to put back. The
        // texture may be null when the pool had none to give.
        if (!m_Frame.IsDeviceReady() || !m_Texture || !m_Texture->Create())
            return false;
        RenderTexture::SetActive(m_Texture);
        m_Device.SetSRGBWrite(m_Texture->GetSRGB());
        // Albedo starts with alpha 0, by which DilateAndDownsample later knows the uncovered
        // texels. Emission starts with alpha 1, so there untouched texels count as covered and
        // stay black instead of taking their neighbours' glow.
        m_Device.Clear(kGfxClearAll, ColorRGBAf(0, 0, 0, m_Output == kMetaEmission), 1, 0);
        const bool wasInverted = m_Device.GetInvertProjectionMatrix();
        m_Device.SetInvertProjectionMatrix(invert);
        Matrix4x4f projection;
        // Maps the square from 0 to 1 onto the whole target, which is the range of lightmap
        // coordinates. With the identity as view, nothing else moves the surfaces.
        projection.SetOrtho(0, 1, 0, 1, -1, 1);
        m_Device.SetProjectionMatrix(projection);
        m_Device.SetViewMatrix(Matrix4x4f::identity);

        // Has to live until the last draw, as its destructor switches the controls off again.
        const MetaPassConstants constants(m_Output);
        MetaPassDrawing drawing(m_Device, m_Output);
        const bool wasWireframe = m_Device.GetWireframe();
        for (const bool isWireframe : {false, true}) // its lines also cover texels that triangles only touch
        {
            // A device that was already in wireframe mode stays so in both rounds, and the old
            // mode returns after the loop.
            m_Device.SetWireframe(isWireframe || wasWireframe);
            for (const MetaPassObject& object : objects)
                drawing.Draw(object);
        }
        m_Device.SetWireframe(wasWireframe);
        m_Device.SetInvertProjectionMatrix(wasInverted);
        return true;
    }

    RenderTexture* GetTexture() const { return m_Texture; }
    GfxDevice& GetDevice() const { return m_Device; }

private:
    RenderTexture* const m_Texture; // borrowed
    GfxDevice& m_Device;
    const DeviceFrameScope m_Frame;
    const SavedCameraRenderState m_SavedState;
    const MetaPassOutput m_Output;
};

/// The pipeline's shaders may wait for its start.
bool PrepareForDrawing()
{
    // The null device draws nothing, so callers get a failure here instead of an empty picture.
    if (GetGfxDevice()->GetRenderer() == kGfxDeviceNull)
    {
        LogError("Error: Global Illumination requires a graphics device to render albedo.");
        return false;
    }
    GetRenderManager().EnsureScriptablePipelineInitialized();
    return true;
}
} // namespace

bool RenderMetaPass(MetaPassOutput output, const dynamic_array<MetaPassObject>& objects, Image& picture)
{
    if (!PrepareForDrawing())
        return false;
    // Declared outside the block because the texture is released after it. Inside, the target
    // would still be alive, and the device would be drawing into a texture that is already back in
    // the pool.
    RenderTexture* texture;
    bool isDone;
    {
        MetaPassTarget target(output, uint32_t(picture.GetWidth()), uint32_t(picture.GetHeight()));
        texture = target.GetTexture();
        // The pixels are read while the texture is still the active target. If the drawing fails,
        // nothing is read and the picture's content must not be used.
        isDone = target.Draw(objects, false) &&
                 target.GetDevice().ReadbackImage(0, 0, picture.GetWidth(), picture.GetHeight(), picture);
    }
    RenderBufferManager::Get()->ReleaseTempBuffer(texture);
    return isDone;
}

// On success the caller owns the loan and must release the texture when the readback is over. On
// null it is already back, and nothing is pending.
RenderTexture* RenderMetaPassAsync(MetaPassOutput output, const dynamic_array<MetaPassObject>& objects, uint32_t width,
                                   uint32_t height, AsyncGPUReadbackData& readback)
{
    if (!PrepareForDrawing())
        return nullptr;
    RenderTexture* texture;
    {
        MetaPassTarget target(output, width, height);
        texture = target.GetTexture();
        // Copying the texture keeps the device's own order of rows. Where texture coordinates
        // don't start at the bottom, the picture is therefore drawn upside down, so that its rows
        // arrive in the order the caller expects.
        if (target.Draw(objects, !GetGraphicsCaps().m_UVStartsAtBottom))
        {
            const TextureRegion all = TextureRegion::OfLevel(*texture, 0);
            const GraphicsFormat format = texture->GetColorFormat();
            // The readback gets its layout and memory before the request that fills it. The format
            // is taken from the texture itself, as it may be the fallback.
            readback.Init(ValidateTextureReadback(texture, all, format), kMemGI);
            // Returning from here still destroys the target first, so the device is restored while
            // the texture stays on loan for the copy. A refused request falls through to the
            // release below.
            if (readback.RequestTexture(*texture, all, format) != kAsyncReadbackFailed)
                return texture;
        }
    }
    RenderBufferManager::Get()->ReleaseTempBuffer(texture);
    return nullptr;
}
