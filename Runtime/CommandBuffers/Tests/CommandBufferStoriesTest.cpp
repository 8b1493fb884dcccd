/*
 * The same random steps are told to two implementations of Way: Directly, which calls the device
 * at once, and Recorded, which fills a command buffer. A Scene goes along with each telling and
 * keeps steps from asking for what can't be done. FindDifference runs the story directly first,
 * keeps the bytes of the textures, and compares them with what a buffer leaves when it runs once,
 * twice, as a copy and in pieces of one step. This needs a Story that gives the same picks each
 * time, and Begin, which resets textures and device before each way is tried.
 */
#include "GameData/Mesh.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/TransformHierarchy.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingOnAllDevices.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>
#include <optional>

// Random commands, given to the device directly and by way of command buffers. Textures look the same afterwards.

namespace
{
constexpr int kSize = 16;
/// Some textures are there all the time, the others are borrowed.
constexpr int kOwnCount = 3, kTextureCount = 6;
constexpr int kWithLevels = 1; ///< it has no depth
constexpr int kWithSamples = 2;
constexpr float kDepth = 1;

RenderTextureDesc MakeDesc(int samples)
{
    RenderTextureDesc desc;
    desc.width = desc.height = kSize;
    desc.colorFormat = kFormatRGBA8_UNorm;
    desc.depthStencilFormat = kFormatD32_SFloat_S8_UInt;
    desc.antiAliasing = samples;
    return desc;
}

/// What the commands are about.
struct Studio
{
    Studio()
    {
        for (int i = 0; i < kTextureCount; ++i)
            names[i] = FastPropertyName(("_Texture" + std::to_string(i)).c_str());
        // The samples chosen here have to agree with those Scene starts with: 1, 1 and 4.
        for (int i = 0; i < kOwnCount; ++i)
        {
            textures[i] = MakeObject<RenderTexture>();
            textures[i]->SetRenderTextureDesc(MakeDesc(i == kWithSamples ? 4 : 1));
            if (i == kWithLevels)
            {
                // Without a depth format it can't lend its depth, which is why the step with two
                // targets refuses it for that.
                textures[i]->SetDepthStencilFormat(kFormatNone);
                textures[i]->SetMipMap(false); // of its own
                textures[i]->SetUseMipMap(true);
            }
            textures[i]->SetFilterMode(kTexFilterPoint);
            textures[i]->Create();
        }
        // DrawInstances in Recorded draws with this material in one instanced call, for which the
        // material has to allow instancing.
        material.SetEnableInstancingVariants(true);
        // The halved green tells a blit with this material from a plain copy.
        blitMaterial.SetColor(color, {1, 0.5F, 1, 1});
    }

    const FastPropertyName tint{"_Tint"}, color{"_Color"}, picture{"_Seen"};
    Material& material = *Material::CreateMaterial(AddShaderFile("Runtime/CommandBuffers/Tests/Commands.shader"), 0);
    Material& blitMaterial = *Material::CreateMaterial(AddEngineShader("BlitCopy"), 0);
    Mesh& cube = MakeMesh(GameData::CubeMesh());
    FastPropertyName names[kTextureCount];
    RenderTexture* textures[kTextureCount] = {}; ///< of those that are borrowed, what Directly has
};

struct BlitPlan
{
    int source, destination;
    bool hasMaterial;
    Vector2f scale, offset;
};

/// A way to give commands.
struct Way
{
    virtual ~Way() = default;
    virtual void Borrow(int texture, int samples) = 0;
    virtual void GiveBack(int texture) = 0;
    virtual void SetTarget(int texture, int level) = 0;
    virtual void SetTargets(int first, int second, int depth) = 0;
    virtual void Clear(uint32_t flags, const ColorRGBAf& color) = 0;
    virtual void SetScissor(const std::optional<RectInt>& rect) = 0;
    virtual void SetViewport(const RectInt& rect) = 0;
    // A matrix that is null stays as it is.
    virtual void SetView(const Matrix4x4f* view, const Matrix4x4f* projection) = 0;
    virtual void InvertCulling(bool isInverted) = 0;
    virtual void Tint(const Vector4f& color) = 0;
    virtual void Show(int texture) = 0; ///< on what is drawn
    // Pass -1 stands for both passes, 0 and 1. Without a colour the cube is drawn with the
    // material's own.
    virtual void DrawMesh(const Matrix4x4f& matrix, int pass, const Vector4f* color) = 0;
    virtual void DrawInstances(std::span<const Matrix4x4f> matrices) = 0;
    virtual void Blit(const BlitPlan& blit) = 0;
    virtual void Copy(int source, int destination) = 0;
    virtual void MakeLevels() = 0;
};

// Changes take effect at once, and the textures it borrows are kept in the studio until they are
// given back.
struct Directly final : Way
{
    explicit Directly(Studio& inStudio) : studio(inStudio) {}
    // A story may end with textures still borrowed. They have to go back here, since the next
    // telling starts with none.
    ~Directly() override
    {
        for (int i = kOwnCount; i < kTextureCount; ++i)
            GiveBack(i);
    }
    void Borrow(int texture, int samples) override
    {
        RenderTexture* const borrowed = RenderBufferManager::Get()->GetTempBufferFromDesc(MakeDesc(samples));
        borrowed->SetFilterMode(kTexFilterPoint);
        studio.textures[texture] = borrowed;
    }
    void GiveBack(int texture) override
    {
        // The slot is emptied in the same go, so the destructor can't give the same texture back a
        // second time.
        RenderBufferManager::Get()->ReleaseTempBuffer(std::exchange(studio.textures[texture], nullptr));
    }
    void SetTarget(int texture, int level) override { RenderTexture::SetActive(studio.textures[texture], level); }
    void SetTargets(int first, int second, int depth) override
    {
        RenderTexture* const owner = studio.textures[first];
        const RenderSurfaceHandle colors[] = {owner->GetColorSurface(), studio.textures[second]->GetColorSurface()};
        RenderTexture::SetRenderTargets(2, colors, studio.textures[depth]->GetDepthSurface(), owner, 0, -1, 0, 0);
    }
    void Clear(uint32_t flags, const ColorRGBAf& color) override { GraphicsHelper::Clear(flags, color, kDepth, 0); }
    void SetScissor(const std::optional<RectInt>& rect) override
    {
        if (rect)
            device.SetScissorRect(*rect);
        else
            device.DisableScissor();
    }
    void SetViewport(const RectInt& rect) override { device.SetViewport(rect); }
    void SetView(const Matrix4x4f* view, const Matrix4x4f* projection) override
    {
        if (projection)
            device.SetProjectionMatrix(*projection);
        // The view is set in each case, if need be to a copy of the one the device already has,
        // and after the projection.
        device.SetViewMatrix(view ? *view : Matrix4x4f(device.GetViewMatrix()));
    }
    void InvertCulling(bool isInverted) override { device.SetUserBackfaceMode(isInverted); }
    void Tint(const Vector4f& color) override { GetGlobalShaderProperties().sheet.SetVector(studio.tint, color); }
    void Show(int texture) override
    {
        GetGlobalShaderProperties().sheet.SetTexture(studio.picture, studio.textures[texture]);
    }
    // The colour goes into the material itself, before SetPass applies it, and is set back to
    // white at the end, because the recorded draws use the same material.
    void DrawMesh(const Matrix4x4f& matrix, int pass, const Vector4f* color) override
    {
        DrawMeshData data;
        ASSERT_TRUE(studio.cube.GetDrawData(data));
        if (color)
            studio.material.SetColor(studio.color, {color->x, color->y, color->z, color->w});
        device.SetWorldMatrixAndType(matrix, ComputeTransformTypeBits(matrix), nullptr);
        for (int each = std::max(pass, 0); each <= (pass < 0 ? 1 : pass); ++each)
        {
            // SetPass comes first: the channels it returns say which vertex data DrawVertexBuffers
            // has to bind.
            const uint32_t channels = studio.material.SetPass(each);
            const DrawBuffersRange range = PrepareSubMeshDraw(device, data, 0);
            DrawVertexBuffers(device, data, channels).Draw(&range, 1);
        }
        studio.material.SetColor(studio.color, {1, 1, 1, 1});
    }
    // One draw after the other, which is what a single instanced call has to look like.
    void DrawInstances(std::span<const Matrix4x4f> matrices) override
    {
        for (const Matrix4x4f& matrix : matrices)
            DrawMesh(matrix, 0, nullptr);
    }
    void Blit(const BlitPlan& blit) override
    {
        const RenderTexture* const source = studio.textures[blit.source];
        RenderTexture* const destination = studio.textures[blit.destination];
        const Graphics::BlitOptions options = {.scale = blit.scale, .offset = blit.offset};
        if (blit.hasMaterial)
            Graphics::Blit(source, destination, studio.blitMaterial, options);
        else
            Graphics::BlitCopy(source, destination, 0, options);
    }
    void Copy(int source, int destination) override
    {
        // Slice 0 and level 0 on both sides; the other levels of the destination stay as they
        // were.
        Graphics::CopyTextureSlice({studio.textures[source], 0, 0}, {studio.textures[destination], 0, 0});
    }
    void MakeLevels() override { studio.textures[kWithLevels]->GenerateMips(); }

    Studio& studio;
    GfxDevice& device = *GetGfxDevice();
};

// Nothing reaches the device here: the calls only add to buffer, which goes on growing over
// several tellings unless it is cleared in between.
struct Recorded : Way
{
    explicit Recorded(const Studio& inStudio) : studio(inStudio) {}
    // A new buffer starts with one reference, and this gives it up.
    ~Recorded() override { buffer.Release(); }

    RenderTargetIdentifier Get(int texture) const
    {
        if (texture < kOwnCount)
            return RenderTargetIdentifier::Of(studio.textures[texture]->GetInstanceID());
        // A borrowed texture doesn't exist yet while commands are recorded, so it goes by the name
        // under which AddGetTemporaryRT will put it when the buffer runs.
        return {{kRenderTargetTemporary, int32_t(studio.names[texture].index), 0}};
    }
    void Borrow(int texture, int samples) override
    {
        buffer.AddGetTemporaryRT(studio.names[texture], MakeDesc(samples), kTexFilterPoint, false);
    }
    void GiveBack(int texture) override { buffer.AddReleaseTemporaryRT(studio.names[texture]); }
    void SetTarget(int texture, int level) override
    {
        RenderTargetIdentifier target = Get(texture);
        target.part.mipLevel = level;
        buffer.AddSetRenderTarget(target, {}, {});
    }
    void SetTargets(int first, int second, int depth) override
    {
        const RenderTargetIdentifier colors[] = {Get(first), Get(second)};
        buffer.AddSetRTBuffers(colors, {}, {}, Get(depth), {}, {}, 0);
    }
    void Clear(uint32_t flags, const ColorRGBAf& color) override
    {
        buffer.AddClearRenderTarget(flags, color, kDepth, 0);
    }
    void SetScissor(const std::optional<RectInt>& rect) override
    {
        if (rect)
            buffer.AddEnableScissor(*rect);
        else
            buffer.AddDisableScissor();
    }
    void SetViewport(const RectInt& rect) override { buffer.AddSetViewport(rect); }
    void SetView(const Matrix4x4f* view, const Matrix4x4f* projection) override
    {
        buffer.AddSetViewProjectionMatrices(view, projection);
    }
    void InvertCulling(bool isInverted) override { buffer.AddSetInvertCulling(isInverted); }
    void Tint(const Vector4f& color) override { buffer.AddSetGlobalVector(studio.tint, color); }
    void Show(int texture) override { buffer.AddSetGlobalTexture(studio.picture, Get(texture), kRenderTextureDefault); }
    void DrawMesh(const Matrix4x4f& matrix, int pass, const Vector4f* color) override
    {
        // The colour travels with this one draw. Setting it in the material, as Directly does,
        // would not do, since the draws run later and would all see the last colour.
        ShaderPropertySheet properties(kMemRenderer);
        if (color)
            properties.SetVector(studio.color, *color);
        buffer.AddDrawMesh(matrix, &studio.cube, &studio.material, 0, pass, color ? &properties : nullptr);
    }
    void DrawInstances(std::span<const Matrix4x4f> matrices) override
    {
        buffer.AddDrawMeshInstanced(&studio.cube, 0, &studio.material, 0, matrices, nullptr);
    }
    void Blit(const BlitPlan& blit) override
    {
        buffer.AddBlit(Get(blit.source), Get(blit.destination), blit.hasMaterial ? &studio.blitMaterial : nullptr, -1,
                       blit.scale, blit.offset, 0, 0);
    }
    void Copy(int source, int destination) override
    {
        buffer.AddCopyTexture(Get(source), {}, Get(destination), {}, RenderingCommands::CopyTexture::kElementAndMip);
    }
    void MakeLevels() override { buffer.AddGenerateMips(Get(kWithLevels)); }

    const Studio& studio;
    RenderingCommandBuffer& buffer = *NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
};

// --- The story ---

/// What the commands before have left, so that none asks for what can't be.
struct Scene
{
    Way& way;
    // The entries not listed are 0, so 3 to 5 start out as not borrowed.
    int samples[kTextureCount] = {1, 1, 4}; ///< 0: it isn't borrowed
    // BeginView makes texture 0 the target, and this has to agree with it.
    int target = 0, secondTarget = -1;      ///< that are drawn into
    int shown = -1;

    int PickTexture(ToldStory& story) const
    {
        // If the picked texture isn't borrowed, one of those that are there all the time takes its
        // place: 4 becomes 4 % 3 = 1. So the result can be used without asking.
        const int texture = story.Pick(kTextureCount);
        return samples[texture] ? texture : texture % kOwnCount;
    }
    /// Nothing is drawn with what is drawn into.
    bool CanDraw() const { return shown < 0 || (shown != target && shown != secondTarget); }
    void SetTarget(ToldStory& story, int texture, int level = 0)
    {
        target = texture;
        secondTarget = -1;
        story.Tell("draw into %d, level %d", texture, level);
        way.SetTarget(texture, level);
    }
    void Clear(ToldStory& story, uint32_t flags) const
    {
        const ColorRGBAf color = {float(story.Pick(3)) / 2, float(story.Pick(3)) / 2, float(story.Pick(3)) / 2, 1};
        story.Tell("clear, with flags %u", flags);
        way.Clear(flags, color);
    }
};

Matrix4x4f PickMatrix(ToldStory& story, bool isMirrored)
{
    // Places are -0.5, 0 or 0.5 across, -0.4, 0 or 0.4 up and 0 to 0.4 deep. The picks stand in
    // braces, which fixes their order from left to right; both ways need the same one.
    const Vector3f place = {float(story.Pick(3)) * 0.5F - 0.5F, float(story.Pick(3)) * 0.4F - 0.4F,
                            0.1F * float(story.Pick(5))};
    const Quaternionf rotation = EulerToQuaternion({0, 0, 0.5F * float(story.Pick(3))});
    Matrix4x4f matrix;
    // A negative scale turns front sides into back sides, so mirrored cubes try how culling copes
    // with that.
    matrix.SetTRS(place, rotation, {isMirrored ? -0.7F : 1.0F, 0.8F, 0.05F});
    return matrix;
}

RectInt PickRect(ToldStory& story)
{
    // Each corner is from 0 to 7, so a rectangle 8 wide ends at 15 at the latest and fits into
    // level 0.
    const int x = story.Pick(kSize / 2), y = story.Pick(kSize / 2);
    return {x, y, kSize / 2, kSize / 2};
}

// A step takes its picks, returns without a word if the scene doesn't allow it, and else tells
// what it does, notes it in the scene and passes it to the way. The note and the call belong
// together, or later steps would be judged by a wrong state.
void (*const kSteps[])(Scene& scene, ToldStory& story) = {
    [](Scene& scene, ToldStory& story)
    {
        const int texture = kOwnCount + story.Pick(kTextureCount - kOwnCount);
        if (scene.samples[texture])
            return;
        scene.samples[texture] = story.Toss() ? 4 : 1;
        story.Tell("borrow %d, with %d samples", texture, scene.samples[texture]);
        scene.way.Borrow(texture, scene.samples[texture]);
        // The scissor goes off first, or the clear below would leave part of the unknown contents.
        scene.way.SetScissor({}); // it may hold anything
        scene.SetTarget(story, texture);
        scene.Clear(story, kGfxClearAll);
    },
    [](Scene& scene, ToldStory& story)
    {
        const int texture = scene.PickTexture(story);
        // What is still a target or still shown has to stay, because later draws would go on using
        // it.
        if (texture < kOwnCount || texture == scene.target || texture == scene.secondTarget || texture == scene.shown)
            return;
        scene.samples[texture] = 0;
        story.Tell("give %d back", texture);
        scene.way.GiveBack(texture);
    },
    [](Scene& scene, ToldStory& story)
    {
        const int texture = scene.PickTexture(story);
        scene.SetTarget(story, texture, texture == kWithLevels ? story.Pick(3) : 0);
    },
    [](Scene& scene, ToldStory& story)
    {
        story.Tell("make the levels of %d", kWithLevels);
        scene.way.MakeLevels();
    },
    [](Scene& scene, ToldStory& story)
    {
        const int first = scene.PickTexture(story), second = scene.PickTexture(story), depth = scene.PickTexture(story);
        // Targets and depth need the same number of samples. Textures 0 and 1 go together with the
        // depth of 0, while texture 2, with 4 samples, needs a borrowed one with 4 beside it.
        if (first == second || depth == kWithLevels || scene.samples[first] != scene.samples[second] ||
            scene.samples[first] != scene.samples[depth])
            return;
        story.Tell("draw into %d and %d, with the depth of %d", first, second, depth);
        scene.target = first;
        scene.secondTarget = second;
        scene.way.SetTargets(first, second, depth);
    },
    [](Scene& scene, ToldStory& story)
    {
        constexpr uint32_t kFlags[] = {kGfxClearAll, kGfxClearColor, kGfxClearDepthStencil};
        scene.Clear(story, story.Pick(kFlags));
    },
    [](Scene& scene, ToldStory& story)
    {
        const RectInt rect = PickRect(story);
        story.Tell("draw between %d, %d and %d, %d", rect.x, rect.y, rect.x + rect.width, rect.y + rect.height);
        scene.way.SetScissor(rect);
    },
    [](Scene& scene, ToldStory& story)
    {
        story.Tell("draw everywhere");
        scene.way.SetScissor({});
    },
    [](Scene& scene, ToldStory& story)
    {
        const RectInt rect = PickRect(story);
        story.Tell("viewport at %d, %d", rect.x, rect.y);
        scene.way.SetViewport(rect);
    },
    [](Scene& scene, ToldStory& story)
    {
        const Matrix4x4f view = PickMatrix(story, false);
        Matrix4x4f projection;
        projection.SetScale({1 + 0.3F * float(story.Pick(3)), 1, 0.5F});
        // 0 gives only the view, 1 only the projection and 2 both.
        const int which = story.Pick(3);
        story.Tell("look from elsewhere: %d", which);
        scene.way.SetView(which != 1 ? &view : nullptr, which != 0 ? &projection : nullptr);
    },
    [](Scene& scene, ToldStory& story)
    {
        const bool isInverted = story.Toss();
        story.Tell("show back sides: %d", isInverted);
        scene.way.InvertCulling(isInverted);
    },
    [](Scene& scene, ToldStory& story)
    {
        const Vector4f tint = {1, float(story.Pick(3)) / 2, float(story.Pick(3)) / 2, 1};
        story.Tell("tint everything");
        scene.way.Tint(tint);
    },
    [](Scene& scene, ToldStory& story)
    {
        // Even a target may be shown; CanDraw then holds back draws until one of the two changes.
        scene.shown = scene.PickTexture(story);
        story.Tell("show %d", scene.shown);
        scene.way.Show(scene.shown);
    },
    [](Scene& scene, ToldStory& story)
    {
        const Matrix4x4f matrix = PickMatrix(story, story.Toss());
        const Vector4f color(0, 0.5F, 1, 1);
        const int pass = story.Pick(3) - 1;
        const bool hasColor = story.Toss();
        if (!scene.CanDraw())
            return;
        story.Tell("draw a cube, with pass %d%s", pass, hasColor ? " and a colour" : "");
        scene.way.DrawMesh(matrix, pass, hasColor ? &color : nullptr);
    },
    [](Scene& scene, ToldStory& story)
    {
        const Matrix4x4f matrices[] = {PickMatrix(story, false), PickMatrix(story, story.Toss()),
                                       PickMatrix(story, story.Toss())};
        if (!scene.CanDraw())
            return;
        story.Tell("draw three cubes");
        scene.way.DrawInstances(matrices);
    },
    [](Scene& scene, ToldStory& story)
    {
        BlitPlan blit = {scene.PickTexture(story), scene.PickTexture(story), story.Toss(), {1, 1}, {0, 0}};
        // Across, this covers 0.25 to 0.75 of the source. Up, it runs from 0.5 down to 0, so the
        // picture is flipped.
        if (story.Toss())
            blit.scale = {0.5F, -0.5F}, blit.offset = {0.25F, 0.5F};
        if (blit.source == blit.destination)
            return;
        story.Tell("blit %d into %d%s%s", blit.source, blit.destination, blit.hasMaterial ? ", with a material" : "",
                   blit.scale.x < 1 ? ", a part of it" : "");
        // A blit leaves its destination as the target, so the scene has to follow or CanDraw would
        // judge by the old one.
        scene.target = blit.destination;
        scene.secondTarget = -1;
        scene.way.Blit(blit);
    },
    [](Scene& scene, ToldStory& story)
    {
        const int source = scene.PickTexture(story), destination = scene.PickTexture(story);
        if (source == destination || scene.samples[destination] != 1) // samples know nothing of a copy
            return;
        story.Tell("copy %d to %d", source, destination);
        scene.way.Copy(source, destination);
    },
};

struct CommandBufferStoriesTest : RenderingOnAllDevices
{
    /// As if nothing had happened yet.
    void Begin()
    {
        // The tint and the side that is culled aren't reset in BeginView, so they last from one
        // run of a story to the next and are reset only here.
        GetGlobalShaderProperties().sheet.SetVector(studio.tint, {1, 1, 1, 1});
        GetGfxDevice()->SetUserBackfaceMode(false);
        GetGfxDevice()->DisableScissor();
        for (int i = 0; i < kOwnCount; ++i)
        {
            RenderTexture::SetActive(studio.textures[i]);
            GraphicsHelper::Clear(kGfxClearAll, {0, 0, 0, 1}, kDepth, 0);
        }
        // Level 0 is black by now; the smaller levels still hold what the last run left until they
        // are made from it.
        studio.textures[kWithLevels]->GenerateMips();
        BeginView();
    }
    /// What buffers put back when they have run.
    void BeginView()
    {
        GfxDevice& device = *GetGfxDevice();
        device.DisableScissor();
        GetGlobalShaderProperties().sheet.SetTexture(studio.picture, GetBuiltinWhiteTexture()); // it may be lent again
        RenderTexture::SetActive(studio.textures[0]);
        device.SetProjectionMatrix(Matrix4x4f::identity);
        device.SetViewMatrix(Matrix4x4f::identity);
    }
    using Contents = std::vector<std::pair<std::string, std::string>>; ///< names of texture levels, and their bytes
    Contents ReadTextures()
    {
        // No texture stays a target after this. Begin or BeginView has to set one before the next
        // run.
        RenderTexture::SetActive(nullptr);
        GetGfxDevice()->FinishRendering(); // Mesa's rasterizer threads may still be drawing what is read
        Contents all;
        for (int i = 0; i < kOwnCount; ++i)
            for (int mip = 0; mip < studio.textures[i]->GetMipmapCount(); ++mip)
            {
                // Four bytes a pixel: level 2 is 4 by 4 and takes 64. The readback writes straight
                // into this string, so it must not move before Update has waited for the end.
                std::string bytes(size_t(kSize >> mip) * size_t(kSize >> mip) * 4, '?');
                AsyncGPUReadbackData data;
                data.Init(bytes.size(), kMemTempJobAlloc, bytes.data());
                data.RequestTexture(*studio.textures[i], TextureRegion::OfLevel(*studio.textures[i], uint32_t(mip)),
                                    kFormatRGBA8_UNorm);
                EXPECT_EQ(data.Update(true), kAsyncReadbackDone);
                all.emplace_back("texture " + std::to_string(i) + ", level " + std::to_string(mip), bytes);
            }
        return all;
    }
    /// Nothing when the textures have those bytes.
    std::string Compare(const Contents& expected, const char* way)
    {
        const Contents seen = ReadTextures();
        const auto [level, other] = std::ranges::mismatch(seen, expected);
        if (level == seen.end())
            return "";
        // In level 0, byte 70 belongs to pixel 17, the second one of the second row, and is its
        // blue.
        const auto byte = std::ranges::mismatch(level->second, other->second).in1 - level->second.begin();
        return std::string(way) + " does something else: " + level->first + " differs from byte " +
               std::to_string(byte) + " on";
    }

    template <class Function>
    static std::string Tell(const Story& steps, Way& way, const Function& afterStep)
    {
        // A new ToldStory and a new Scene start over, so telling the same steps again leads to the
        // same commands.
        ToldStory story(steps);
        Scene scene = {way};
        while (story.NextStep())
        {
            story.Pick(kSteps)(scene, story);
            afterStep();
        }
        return story.GetText();
    }
    static std::string Tell(const Story& steps, Way& way)
    {
        return Tell(steps, way, [] {});
    }
    std::string FindDifference(const Story& steps, std::string& text);

    Studio studio;
};

std::string CommandBufferStoriesTest::FindDifference(const Story& steps, std::string& text)
{
    Contents expected[2]; // after the first and the second time
    Begin();
    // The second time starts with the textures, tint and culling that the first has left. A buffer
    // that runs again must come out the same.
    for (Contents& each : expected)
    {
        BeginView();
        Directly directly(studio);
        text = Tell(steps, directly);
        each = ReadTextures();
    }

    Recorded recorded(studio);
    Tell(steps, recorded);
    Begin();
    for (const Contents& each : expected)
    {
        BeginView();
        ExecuteCommandBufferNow(recorded.buffer, kGraphicsQueue);
        const std::string fault = Compare(each, &each == expected ? "a buffer" : "a buffer that runs again");
        if (!fault.empty())
            return fault;
    }

    // The copy comes with a reference of its own and the holder adds another. Releasing the first
    // leaves the holder as the only owner.
    const SharedObjectRef<RenderingCommandBuffer> copy(
        NewWithLabel<RenderingCommandBuffer>(kMemRenderer, recorded.buffer, kMemRenderer));
    copy->Release();
    recorded.buffer.Clear();
    // The original is filled anew and ends with a clear of texture 0. If the copy shared its
    // commands, that texture would come out empty.
    Tell(steps, recorded);
    recorded.SetTarget(0, 0);
    recorded.Clear(kGfxClearAll, {0, 0, 0, 0}); // of which the copy knows nothing
    Begin();
    ExecuteCommandBufferNow(*copy, kGraphicsQueue);
    if (const std::string fault = Compare(expected[0], "a copy of the buffer"); !fault.empty())
        return fault;

    recorded.buffer.Clear();
    Begin();
    dynamic_array<TemporaryRenderTexture> borrowed;
    // Each step gets its own run. The device state is kept between runs and the borrowed textures
    // go on in borrowed, because a step may rely on the target or texture of one before. Without
    // the clear, earlier steps would run again.
    Tell(steps, recorded,
         [&]
         {
             RenderNodeQueue nodes(kMemRenderer);
             ExecuteCommandBuffer(recorded.buffer, nodes, {.keepsDeviceState = true, .temporaryTextures = &borrowed});
             recorded.buffer.Clear();
         });
    // What the story hasn't given back is still in the list.
    ReleaseTemporaryTextureList(borrowed);
    return Compare(expected[0], "a buffer for each step");
}
} // namespace

TEST_P(CommandBufferStoriesTest, BuffersDoWhatTheirCommandsDo)
{
    TellStories({.count = 60, .length = 25},
                [&](const Story& steps)
                {
                    std::string text;
                    // Text in the log counts as a fault too, even if the textures are the same.
                    const std::string fault = FindDifference(steps, text) + log.TakeText().c_str();
                    return fault.empty() ? fault : text + fault;
                });
}
INSTANTIATE_ON_ALL_DEVICES(CommandBufferStoriesTest);
