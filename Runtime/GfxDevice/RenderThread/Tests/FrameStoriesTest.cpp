/*
 * Tells random stories about a small scene and compares the pictures that come out. Each story is
 * told twice on the same device: once with FinishRendering after each step, once without waiting.
 * Both tellings must give the same bytes and log nothing. The fixture builds the stage, kSteps
 * holds what can happen on it, and Tell plays a story and gathers the pictures. The first device,
 * OpenGL without threads, leaves its pictures in s_Drawn, and the other devices are compared with
 * them, with some tolerance.
 */
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Mesh/Skinning/Tests/SkinningOnGPU.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ToldStory.h"

#include <cmath>
#include <cstdlib>
#include <list>
#include <map>

// While the device draws a frame, scripts go on: they write meshes and textures anew, resize them, and destroy them.
// The pictures show what was there when each frame was drawn, as if scripts waited for the device after each step.

namespace
{
constexpr int kWidth = 32, kHeight = 24;
constexpr int kSignCount = 3, kTargetCount = 2;
// Limits only the frames that Tell draws as steps of their own. Steps that draw a frame themselves
// and the last frame of a story come on top.
constexpr int kMostFrames = 8;
const FastPropertyName& GetColorName()
{
    static const FastPropertyName s_Color("_Color");
    return s_Color;
}
const FastPropertyName& GetTextureName()
{
    static const FastPropertyName s_Texture("_MainTex");
    return s_Texture;
}

struct DrawingWay
{
    const char* name;
    bool isMetal;
    GfxThreadingMode mode;
};

// Chooses the device through environment variables. As a base class listed before RenderingSystem,
// it sets them before that one is constructed, and removes them after that one is destroyed.
struct ChosenDevice
{
    explicit ChosenDevice(const DrawingWay& way)
    {
        if (way.isMetal)
            setenv("OFFSCREEN_METAL", "1", true);
        else
            unsetenv("OFFSCREEN_METAL");
        // The mode is passed as its number. Direct mode is the absence of the variable.
        if (way.mode != kGfxThreadingModeDirect)
            setenv("OFFSCREEN_THREADS", std::to_string(way.mode).c_str(), true);
        else
            unsetenv("OFFSCREEN_THREADS");
    }
    ~ChosenDevice()
    {
        unsetenv("OFFSCREEN_METAL");
        unsetenv("OFFSCREEN_THREADS");
    }
};

/// Asked for now, looked at later.
struct Photo
{
    // There are four bytes for each pixel, so a frame of 32 x 24 takes 3072. The question marks
    // make it visible in a picture if the readback has written nothing.
    explicit Photo(const RenderTexture& texture)
        : bytes(size_t(texture.GetDataWidth()) * size_t(texture.GetDataHeight()) * 4, '?')
    {
        if (GetGfxDeviceRendererType() == kGfxDeviceOpenGLCore)
            GetGfxDevice()->FinishRendering(); // Mesa's rasterizer threads may still be drawing what is read
        // The readback writes straight into `bytes`, so the string must neither move nor change
        // its size until the data has arrived.
        data.Init(bytes.size(), kMemTempJobAlloc, bytes.data());
        data.RequestTexture(texture, TextureRegion::OfLevel(texture, 0), kFormatRGBA8_UNorm);
    }
    // Declared before `data`, so it is destroyed after it: the readback never outlives the memory
    // that it writes to.
    std::string bytes;
    AsyncGPUReadbackData data;
};

// One actor of the story, with the objects that it owns. Its renderer may wear the material of
// another sign for a while, but `material` is still its own, and that is the one destroyed with
// it.
struct Sign
{
    PPtr<MeshRenderer> renderer;
    PPtr<Mesh> mesh;
    PPtr<Material> material;
    PPtr<Texture2D> texture;
    PPtr<LineRenderer> line;
    // 0 is its own texture, and n is targets[n - 1].
    int shown = 0; ///< its own texture, or one of the targets
};

// The stage on which the stories are played. Begin replaces the objects of the last story, so one
// fixture can tell many stories one after the other.
struct FrameStoriesTest : testing::TestWithParam<DrawingWay>, ChosenDevice, OffscreenCompute, RenderingSystem
{
    FrameStoriesTest() : ChosenDevice(GetParam()), RenderingSystem(kWidth, kHeight)
    {
        for (Camera* const each : {&camera, &other})
        {
            each->SetOrthographic(true);
            each->SetOrthographicSize(each == &camera ? 1.47F : 1.61F); // no edge runs through the middle of pixels
            each->SetClearFlags(kCameraClearSolidColor);
            each->SetBackgroundColor({0, 0, 0.3F, 1});
            // The cameras render only when StandaloneRender is called, so the story alone decides
            // when a frame is drawn.
            each->SetEnabled(false);
        }
        // One frame is drawn before the first story, and what it logs is thrown away. Otherwise
        // the test would take those messages for a failure of the first story.
        Begin();
        DrawFrame();
        log.TakeText(); // there are no scripts
    }

    static RenderTexture& MakeTarget(int width, int height)
    {
        RenderTexture& made = *MakeObject<RenderTexture>();
        made.Reset();
        made.AwakeFromLoad(kAwakeInstantiated);
        SetSize(made, width, height);
        return made;
    }
    static void SetSize(RenderTexture& target, int width, int height, int samples = 1)
    {
        // The old surface goes before the description changes, and Create makes one with the new
        // size and samples.
        target.Release();
        target.SetAntiAliasing(samples);
        target.SetWidth(width);
        target.SetHeight(height);
        target.SetFilterMode(kTexFilterBilinear);
        target.Create();
        // A new target has no defined contents. It is cleared to green, so that a picture of it is
        // the same in both tellings even if nothing has been drawn into it.
        RenderTexture::SetActive(&target);
        GetGfxDevice()->Clear(kGfxClearAll, {0, 0.5F, 0, 1}, 1, 0);
        RenderTexture::SetActive(nullptr);
    }
    static void Paint(Texture2D& texture, int color)
    {
        std::vector<ColorRGBA32> pixels(size_t(texture.GetDataWidth() * texture.GetDataHeight()));
        // Every third pixel is white, so a shifted or stretched texture shows. Colors from 0 to 3
        // fit into a byte: 3 gives 240 and 75. A larger one would overflow the red channel.
        for (size_t i = 0; i < pixels.size(); ++i)
            pixels[i] = i % 3 == 0 ? ColorRGBA32(255, 255, 255, 255)
                                   : ColorRGBA32(uint8_t(color * 80), uint8_t(255 - color * 60), 99, 255);
        texture.SetAllPixels32(0, pixels.data(), pixels.size());
        texture.Apply();
    }
    static void MakeTexture(Sign& sign, int size)
    {
        sign.texture = Texture2D::Create();
        sign.texture->InitTexture(size, size, kTextureFormatRGBA32);
        sign.texture->SetFilterMode(kTexFilterBilinear);
        Paint(*sign.texture, 0);
    }
    // Makes the mesh a polygon around the origin, with `shape` as its width. With the same number
    // of corners as before, only the vertices are written again and the indices stay. With another
    // number the mesh is cleared and gets both, so the two cases take different paths through the
    // mesh's buffers.
    static void Write(Mesh& mesh, int cornerCount, int shape)
    {
        std::vector<Vector3f> corners;
        std::vector<Vector2f> uvs;
        std::vector<uint32_t> fan;
        for (int i = 0; i < cornerCount; ++i)
        {
            // The half step turns the polygon so that four corners stand at 45, 135, 225 and 315
            // degrees and make an upright rectangle. With shape 0, the first one is at about
            // (0.28, 0.57).
            const float angle = (float(i) + 0.5F) * 6.2832F / float(cornerCount);
            corners.emplace_back(std::sin(angle) * (0.4F + 0.15F * float(shape)), std::cos(angle) * 0.8F, 0);
            uvs.emplace_back(corners.back().x + 0.5F, corners.back().y + 0.5F);
            // Each corner from the third on closes a triangle with corner 0 and the one before it.
            // Four corners give 0 1 2 and 0 2 3.
            if (i > 1)
                fan.insert(fan.end(), {0, uint32_t(i) - 1, uint32_t(i)});
        }
        // Asked before anything is written, since SetVertices changes the count. A new mesh has no
        // vertices and so counts as resized.
        const bool isResized = int(mesh.GetVertexCount()) != cornerCount;
        if (isResized)
            mesh.Clear(false);
        mesh.SetVertices(corners.data(), corners.size());
        mesh.SetUv(0, &uvs[0].x, 2, uvs.size());
        // Comes after the vertices that the indices refer to.
        if (isResized)
            mesh.SetIndices(fan.data(), fan.size(), 0, kPrimitiveTriangles);
        mesh.RecalculateBounds();
    }
    /// A flag whose free end hangs on the second bone.
    SkinnedMeshRenderer& MakeFlag()
    {
        flagMesh = Mesh::Create();
        Write(*flagMesh, 6, 1);
        std::vector<BoneWeights4> weights(6, {{1, 0, 0, 0}, {0, 0, 0, 0}});
        // With six corners, the first three stand at 30, 90 and 150 degrees. That is the right
        // side of the flag, and it follows the second bone.
        for (const size_t corner : {0, 1, 2})
            weights[corner].boneIndex[0] = 1;
        flagMesh->SetBoneWeights4(weights.data(), weights.size());
        // The joint starts at the flag's own origin, so identity is right for both bones, and the
        // flag is at rest until the joint moves.
        const Matrix4x4f poses[] = {Matrix4x4f::identity, Matrix4x4f::identity};
        flagMesh->SetBindposes(poses, std::size(poses));
        GameObject& flag = MakeGameObject("Flag", {0, 0.8F, -1});
        GameObject& joint = MakeGameObject("Joint", Vector3f::kZero);
        joint.GetTransform()->SetParent(flag.GetTransform(), Transform::kKeepLocalPose);
        dynamic_array<PPtr<Transform>> bones;
        bones.push_back(PPtr<Transform>(flag.GetTransform()));
        bones.push_back(PPtr<Transform>(joint.GetTransform()));
        auto& renderer = Add<SkinnedMeshRenderer>(flag);
        renderer.SetMesh(flagMesh);
        renderer.SetBones(bones);
        // Far larger than the flag, so that it isn't culled however far the joint is moved.
        renderer.SetLocalBounds({Vector3f::kZero, {9, 9, 9}});
        return renderer;
    }
    // Needs the renderer, and the texture or target that the sign shows. The line doesn't follow
    // by itself: callers have to give it the new material.
    void MakeMaterial(Sign& sign)
    {
        sign.material = Material::CreateMaterial(shader, 0);
        sign.renderer->SetMaterial(sign.material.GetInstanceID(), 0);
        ShowTexture(sign);
    }
    // Has to be called again whenever the sign's texture or the target it shows is replaced, since
    // the material still refers to the old one.
    void ShowTexture(const Sign& sign) const
    {
        const Texture* const texture =
            sign.shown ? static_cast<Texture*>(targets[sign.shown - 1]) : static_cast<Texture*>(sign.texture);
        sign.material->SetTexture(GetTextureName(), texture);
    }

    void Begin()
    {
        DestroyAllOf();
        for (PPtr<RenderTexture>& target : targets)
            target = &MakeTarget(16, 16);
        for (int i = 0; i < kSignCount; ++i)
        {
            Sign& sign = signs[i];
            // Forgets the objects of the last story, which DestroyAllOf has destroyed, and lets
            // the sign show its own texture again.
            sign = {};
            sign.mesh = Mesh::Create();
            Write(*sign.mesh, 4, 0);
            MakeTexture(sign, 4);
            const float x = float(i) - 1;
            // The material given here is only for the start. MakeMaterial replaces it below, once
            // the renderer is known.
            sign.renderer = &AddMeshObject(*sign.mesh, *Material::CreateMaterial(shader, 0), {x, 0, 0.1F * float(i)},
                                           {0.9F, 0.9F, 0.9F});
            MakeMaterial(sign);
            sign.line = &Add<LineRenderer>(MakeGameObject("Line", {0, 0, 0}));
            // The line shares the sign's material, so changes of texture or color show in both.
            sign.line->SetMaterial(sign.material.GetInstanceID(), 0);
            SetLine(*sign.line, i, 2);
        }
        flag = &MakeFlag();
        flag->SetMaterial(Material::CreateMaterial(shader, 0)->GetInstanceID(), 0);
        photos.clear();
        frames.clear();
        NextFrame();
    }
    // Draws a zigzag in front of the signs. The points repeat after 14, since x has a period of 7
    // and y one of 2. So 3000 points make a large buffer but stay within the picture.
    static void SetLine(LineRenderer& line, int place, int count)
    {
        std::vector<Vector3f> points;
        for (int i = 0; i < count; ++i)
            points.emplace_back(float(i % 7) * 0.5F - 1.5F, 0.4F * float(place) - 0.5F + 0.3F * float(i % 2), -1);
        line.SetPositionCount(count);
        line.SetPositions(points);
        line.SetParameter(&LineParameters::widthMultiplier, 0.15F);
    }
    // Tests each pointer, because nothing exists yet when the constructor calls Begin for the
    // first time.
    void DestroyAllOf()
    {
        for (Sign& sign : signs)
        {
            if (MeshRenderer* const renderer = sign.renderer)
                DestroyObjectHighLevel(&renderer->GetGameObject());
            if (LineRenderer* const line = sign.line)
                DestroyObjectHighLevel(&line->GetGameObject());
            for (Object* const each : {static_cast<Object*>(sign.mesh), static_cast<Object*>(sign.material),
                                       static_cast<Object*>(sign.texture)})
                if (each)
                    DestroyObjectHighLevel(each);
        }
        if (SkinnedMeshRenderer* const renderer = flag)
        {
            DestroyObjectHighLevel(&renderer->GetGameObject());
            DestroyObjectHighLevel(flagMesh);
        }
        for (const PPtr<RenderTexture>& target : targets)
            if (RenderTexture* const texture = target)
                DestroyObjectHighLevel(texture);
        for (const PPtr<RenderTexture>& frame : frames)
            DestroyObjectHighLevel(frame);
        frames.clear();
    }
    static void NextFrame()
    {
        GetGfxDevice()->EndFrame();
        GetGfxDevice()->BeginFrame();
    }
    /// Draws a frame into a texture of its own, which is looked at in the end.
    void DrawFrame()
    {
        frames.push_back(&MakeTarget(kWidth, kHeight));
        camera.SetTargetTexture(frames.back());
        // No player loop runs in the test, so the step that updates skinned meshes is called by
        // hand. Without it the flag wouldn't follow its bones.
        g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes)]();
        camera.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
        // The next frame brings a texture of its own, so the camera doesn't hold on to this one.
        camera.SetTargetTexture(nullptr);
        NextFrame();
    }
    void RenderInto(int target)
    {
        // Both the mesh and the line use the sign's material, so both are hidden. They are shown
        // again below, or they would be missing from the frames that follow.
        for (const Sign& sign : signs) // nothing is drawn with what is drawn into
            sign.renderer->SetForceRenderingOff(sign.shown == target + 1);
        for (const Sign& sign : signs)
            sign.line->SetForceRenderingOff(sign.shown == target + 1);
        other.SetTargetTexture(targets[target]);
        other.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
        other.SetTargetTexture(nullptr);
        for (const Sign& sign : signs)
        {
            sign.renderer->SetForceRenderingOff(false);
            sign.line->SetForceRenderingOff(false);
        }
    }

    using Pictures = std::vector<std::string>;
    Pictures Tell(const Story& steps, bool waits, std::string& text);

    const SkinningOnGPU skinning{folder};
    Shader& shader = AddEngineShader("SpritesDefault");
    Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0, -5}));
    Camera& other = Add<Camera>(MakeGameObject("Other eye", {0.5F, 0, -5}));
    Sign signs[kSignCount];
    PPtr<SkinnedMeshRenderer> flag;
    PPtr<Mesh> flagMesh;
    PPtr<RenderTexture> targets[kTargetCount];
    std::vector<PPtr<RenderTexture>> frames;
    // A list, since its elements never move: a readback that is still under way keeps a pointer
    // into its photo's bytes.
    std::list<Photo> photos;
};

using Stage = FrameStoriesTest;

// What can happen in a story. Each entry takes its choices from the story alone, so that both
// tellings do the same, and tells what it does for the message of a failure. Where an entry may
// return early, it picks and tells first. None of them waits for the device on purpose: most
// change or destroy something that the last frame may still be drawn with.
void (*const kSteps[])(Stage& stage, Sign& sign, ToldStory& story) = {
    [](Stage&, Sign& sign, ToldStory& story)
    {
        const int shape = story.Pick(4);
        story.Tell("its corners move: %d", shape);
        // The same number of corners, so Write goes over vertices that the device may still be
        // reading.
        Stage::Write(*sign.mesh, int(sign.mesh->GetVertexCount()), shape);
    },
    [](Stage&, Sign& sign, ToldStory& story)
    {
        // If the mesh happens to have this many corners already, Write only moves them.
        const int count = story.Pick({3, 4, 7, 40});
        story.Tell("it gets %d corners", count);
        Stage::Write(*sign.mesh, count, 1);
    },
    [](Stage&, Sign& sign, ToldStory& story)
    {
        story.Tell("its mesh goes, and a new one comes");
        DestroyObjectHighLevel(sign.mesh);
        sign.mesh = Mesh::Create();
        // Marked before the first vertices are written, so it holds for them too.
        if (story.Toss())
            sign.mesh->MarkDynamic();
        Stage::Write(*sign.mesh, 5, 2);
        // The filter still refers to the destroyed mesh, so it has to be given the new one.
        sign.renderer->GetGameObject().GetComponent<MeshFilter>()->SetSharedMesh(sign.mesh);
    },
    [](Stage&, Sign& sign, ToldStory& story)
    {
        const int color = story.Pick(4);
        story.Tell("its texture is painted: %d", color);
        Stage::Paint(*sign.texture, color);
    },
    [](Stage&, Sign& sign, ToldStory& story)
    {
        const int size = story.Pick({1, 13, 16, 64});
        story.Tell("its texture becomes %d wide", size);
        // The new pixels have no defined contents, so the texture is painted right after. The
        // sizes include a single pixel, which Paint makes white, and 13, which is no power of two.
        sign.texture->Reinitialize(size, size, kFormatRGBA8_UNorm, 0, kTexturePlain, 0);
        Stage::Paint(*sign.texture, 1);
    },
    [](Stage& stage, Sign& sign, ToldStory& story)
    {
        story.Tell("its texture goes, and a new one comes");
        DestroyObjectHighLevel(sign.texture);
        Stage::MakeTexture(sign, 8);
        // The material still has the old texture. If the sign shows a target at the moment, the
        // new texture isn't seen until it is shown again.
        stage.ShowTexture(sign);
    },
    [](Stage& stage, Sign& sign, ToldStory& story)
    {
        sign.shown = story.Pick(kTargetCount + 1);
        story.Tell("it shows %d", sign.shown);
        stage.ShowTexture(sign);
    },
    [](Stage&, Sign& sign, ToldStory& story)
    {
        const int color = story.Pick(3);
        story.Tell("its colour becomes %d", color);
        // 0 gives (1, 0, 1) and 2 gives (1, 1, 0.4).
        sign.material->SetColor(GetColorName(), {1, 0.5F * float(color), 1 - 0.3F * float(color), 1});
    },
    [](Stage& stage, Sign& sign, ToldStory& story)
    {
        story.Tell("its material goes, and a new one comes");
        // Taken before the destruction, to find the other signs that wear this material.
        const int32_t old = sign.material.GetInstanceID();
        DestroyObjectHighLevel(sign.material);
        stage.MakeMaterial(sign);
        // Another sign may have borrowed the material in an earlier step. It gets the new one, so
        // that no renderer is left with a destroyed material.
        for (const Sign& other : stage.signs)
            if (other.renderer->GetMaterial(0) == old)
                other.renderer->SetMaterial(sign.material.GetInstanceID(), 0);
        sign.line->SetMaterial(sign.material.GetInstanceID(), 0);
    },
    [](Stage&, Sign& sign, ToldStory& story)
    {
        // Declarators are evaluated from left to right, so the count is picked before the place.
        // Swapping them would give the same story another meaning.
        const int count = story.Pick({2, 6, 3000}), place = story.Pick(4);
        story.Tell("its line has %d points at %d", count, place);
        Stage::SetLine(*sign.line, place, count);
    },
    [](Stage& stage, Sign& sign, ToldStory& story)
    {
        const float height = 0.5F * float(story.Pick(3)) - 0.5F;
        story.Tell("its mesh is drawn once more, at %g", height);
        Matrix4x4f matrix;
        matrix.SetTranslate({0, height, -2});
        AddIntermediateRenderer(
            new MeshIntermediateRenderer({.material = sign.material.GetInstanceID()}, *sign.mesh, 0, matrix),
            stage.camera.GetInstanceID());
        // Drawn in the same step, so that the added renderer is in this frame before another step
        // changes the mesh or the material.
        stage.DrawFrame();
    },
    [](Stage& stage, Sign& sign, ToldStory& story)
    {
        const int other = story.Pick(kSignCount);
        story.Tell("it has the material of sign %d", other);
        // The pick may be the sign itself, which gives it back its own material. The line keeps
        // the material it has.
        sign.renderer->SetMaterial(stage.signs[other].material.GetInstanceID(), 0);
    },
    [](Stage&, Sign&, ToldStory& story)
    {
        story.Tell("graphics jobs end, but the device may still draw");
        EndGraphicsJobs(kGraphicsJobsSyncAlways);
    },
    [](Stage&, Sign& sign, ToldStory& story)
    {
        const bool isOn = story.Toss();
        story.Tell("instances of its material: %d", isOn);
        sign.material->SetEnableInstancingVariants(isOn);
    },
    [](Stage&, Sign& sign, ToldStory& story)
    {
        const int color = story.Pick(3);
        story.Tell("its own colour: %d", color);
        const SharedObjectRef<ShaderPropertySheet> block(NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader));
        // SharedObjectRef holds a reference of its own, so the one from the creation is given up.
        // The sheet then goes at the end of this step.
        block->Release();
        block->SetVector(GetColorName(), {0.5F * float(color), 1, 0, 1});
        // Comes after the last value is set, as the hashes describe the contents.
        block->ComputeHashes();
        // 0 takes the block away, and the material's color counts again.
        sign.renderer->SetPropertyBlock(color ? block.Get() : nullptr);
    },
    [](Stage& stage, Sign& sign, ToldStory& story)
    {
        const int count = story.Pick({2, 40, 700});
        story.Tell("%d instances of its mesh are drawn", count);
        std::vector<Matrix4x4f> places(static_cast<size_t>(count));
        // Thirty to a row: 700 instances fill 24 rows, from -1.2 up to 1.1, and so stay within the
        // camera's view.
        for (int i = 0; i < count; ++i)
            places[size_t(i)].SetTRS({float(i % 30) * 0.1F - 1.5F, float(i / 30) * 0.1F - 1.2F, -3},
                                     Quaternionf::kIdentity, {0.07F, 0.05F, 1});
        const RenderParams params = {.material = sign.material.GetInstanceID(),
                                     .worldBounds = {Vector3f::kZero, {9, 9, 9}}};
        AddIntermediateRenderer(
            InstancedMeshIntermediateRenderer::Create(params, *sign.mesh, 0, {places.data()}, uint32_t(count)),
            stage.camera.GetInstanceID());
        stage.DrawFrame();
    },
    [](Stage&, Sign& sign, ToldStory& story)
    {
        const float width = 0.2F * float(1 + story.Pick(4));
        story.Tell("its corners are written into the buffer: %g", width);
        ScriptingExceptionPtr exception = nullptr;
        GraphicsBuffer* const buffer = sign.mesh->GetGraphicsBuffer(0, &exception);
        const size_t stride = buffer->GetStride();
        std::string bytes(buffer->GetCount() * stride, '?');
        // Reads all the vertices first, because only the x of each position is to change and the
        // other bytes must go back as they were.
        buffer->GetData(bytes.data(), bytes.size(), 0);
        for (size_t corner = 0; corner < buffer->GetCount(); ++corner)
        {
            // Corners take turns at the left and the right edge.
            const float x = corner % 2 ? width : -width; // the position comes first
            memcpy(&bytes[corner * stride], &x, sizeof(x));
        }
        buffer->SetData(bytes.data(), bytes.size(), 0);
        buffer->Release();
    },
    [](Stage&, Sign&, ToldStory& story)
    {
        const bool isOnGPU = story.Toss();
        story.Tell("the flag's corners are moved by the %s", isOnGPU ? "device" : "processor");
        // Takes effect when skinned meshes are updated next, which is in DrawFrame. Frames already
        // on their way were skinned in the other manner.
        GetPlayerSettings().gpuSkinning = isOnGPU;
    },
    [](Stage& stage, Sign&, ToldStory& story)
    {
        const int bend = story.Pick(4);
        story.Tell("the flag bends: %d", bend);
        // Moves the second bone, by up to (0.9, 0.3). The corners follow when the next frame is
        // drawn.
        stage.flag->GetBones()[1]->SetLocalPosition({0.3F * float(bend), 0.1F * float(bend), 0});
    },
    [](Stage& stage, Sign& sign, ToldStory& story)
    {
        const int target = story.Pick(kTargetCount), count = story.Pick({1, 3, 50});
        story.Tell("%d squares are drawn by hand into %d", count, target + 1);
        // The sign's material would read the target that is being drawn into, and the result of
        // that is undefined.
        if (sign.shown == target + 1)
            return;
        GfxDevice& device = *GetGfxDevice();
        RenderTexture::SetActive(stage.targets[target]);
        // With identity for both matrices, the corners below are already in clip space, from -1 to
        // 1.
        device.SetProjectionMatrix(Matrix4x4f::identity);
        device.SetViewMatrix(Matrix4x4f::identity);
        device.ImmediateBegin(kPrimitiveQuads, sign.material->SetPass(0));
        for (int i = 0; i < count; ++i)
        {
            // The 50th square begins at 0.03 * 49 - 0.7 = 0.77 and ends at 0.98, just within the
            // target. More squares would run over the edge.
            const float left = 0.03F * float(i) - 0.7F, size = 0.21F;
            device.ImmediateColor(1, 0.02F * float(i), 0, 1);
            for (const Vector2f& corner : {Vector2f(0, 0), Vector2f(0, 1), Vector2f(1, 1), Vector2f(1, 0)})
            {
                device.ImmediateTexCoordAll(corner.x, corner.y, 0);
                device.ImmediateVertex(left + size * corner.x, left + size * corner.y, 0);
            }
        }
        device.ImmediateEnd();
        RenderTexture::SetActive(nullptr);
    },
    [](Stage& stage, Sign& sign, ToldStory& story)
    {
        const int target = story.Pick(kTargetCount);
        story.Tell("target %d is copied into its texture", target + 1);
        RenderTexture& source = *stage.targets[target];
        // A copy doesn't scale, so both must have the same size. Targets are always 16 high and
        // textures are square, so this happens only when both are 16 x 16.
        if (source.GetDataWidth() == sign.texture->GetDataWidth() &&
            source.GetDataHeight() == sign.texture->GetDataHeight())
            Graphics::CopyTextureSlice({&source, 0, 0}, {static_cast<Texture2D*>(sign.texture), 0, 0});
    },
    [](Stage& stage, Sign&, ToldStory& story)
    {
        const int target = story.Pick(kTargetCount);
        story.Tell("another camera renders into %d", target + 1);
        stage.RenderInto(target);
    },
    [](Stage& stage, Sign&, ToldStory& story)
    {
        // The three picks are made in this order. One in three of the sample choices has 4
        // samples, the others have 1.
        const int target = story.Pick(kTargetCount), size = story.Pick({8, 16, 33}), samples = story.Pick({1, 1, 4});
        story.Tell("target %d becomes %d wide, with %d samples", target + 1, size, samples);
        Stage::SetSize(*stage.targets[target], size, 16, samples);
    },
    [](Stage& stage, Sign&, ToldStory& story)
    {
        const int target = story.Pick(kTargetCount);
        story.Tell("target %d goes, and a new one comes", target + 1);
        DestroyObjectHighLevel(stage.targets[target]);
        stage.targets[target] = &Stage::MakeTarget(16, 16);
        // Any of the signs may show this target, so all of them are given their texture again.
        for (const Sign& each : stage.signs)
            stage.ShowTexture(each);
    },
    [](Stage& stage, Sign& sign, ToldStory& story)
    {
        const int target = story.Pick(kTargetCount);
        story.Tell("its texture is drawn into a borrowed one, and that into %d", target + 1);
        RenderTexture* const borrowed =
            RenderBufferManager::Get()->GetTempBuffer(16, 16, kFormatNone, kFormatRGBA8_UNorm);
        borrowed->SetFilterMode(kTexFilterBilinear);
        Graphics::BlitCopy(sign.texture, borrowed);
        Graphics::BlitCopy(borrowed, stage.targets[target]);
        // Given back while the device may not have drawn with it yet. A later user may get the
        // same texture, and the picture must still be right.
        RenderBufferManager::Get()->ReleaseTempBuffer(borrowed);
        RenderTexture::SetActive(nullptr);
    },
    [](Stage& stage, Sign& sign, ToldStory& story)
    {
        const int target = story.Pick(kTargetCount);
        story.Tell("a command buffer draws its mesh into %d, and goes", target + 1);
        // The same as for the squares: a mesh can't be drawn into the target that its material
        // reads.
        if (sign.shown == target + 1)
            return;
        RenderingCommandBuffer& buffer = *NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
        buffer.AddSetRenderTarget(RenderTargetIdentifier::Of(stage.targets[target].GetInstanceID()), {}, {});
        buffer.AddSetViewProjectionMatrices(&Matrix4x4f::identity, &Matrix4x4f::identity);
        buffer.AddDrawMesh(Matrix4x4f::identity, sign.mesh, sign.material, 0, 0, nullptr);
        ExecuteCommandBufferNow(buffer, kGraphicsQueue);
        // The buffer goes right after it has been executed, so nothing that the device still has
        // to do may depend on it.
        buffer.Release();
        RenderTexture::SetActive(nullptr);
    },
    [](Stage& stage, Sign&, ToldStory& story)
    {
        const int target = story.Pick(kTargetCount);
        story.Tell("somebody wants the pixels of %d", target + 1);
        // The picture must show the target as it is now, whatever later steps draw into it. It is
        // looked at only after the story.
        stage.photos.emplace_back(*stage.targets[target]);
    },
};

// Plays one story on a new stage and returns its pictures: first the photos of the targets, then
// the frames, each in the order they were made. The numbers in failure messages count in this
// order. `waits` changes only whether the device is finished after each step, so both tellings
// make the same picks.
FrameStoriesTest::Pictures FrameStoriesTest::Tell(const Story& steps, bool waits, std::string& text)
{
    Begin();
    ToldStory story(steps);
    while (story.NextStep())
    {
        // The pick comes first in the condition, so it is made even when there are enough frames.
        // In that case the step becomes one of kSteps.
        if (story.Pick(4) == 0 && frames.size() < kMostFrames)
        {
            story.Tell("a frame is drawn");
            DrawFrame();
        }
        else
        {
            const int sign = story.Pick(kSignCount);
            story.Tell("sign %d:", sign);
            story.Pick(kSteps)(*this, signs[sign], story);
        }
        if (waits)
            GetGfxDevice()->FinishRendering();
    }
    // Shows what the last steps have done, and makes sure that each story has at least one frame.
    DrawFrame();
    text = story.GetText();
    Pictures pictures;
    for (Photo& photo : photos)
    {
        // Waits until the readback has filled the photo's bytes.
        photo.data.Update(true);
        pictures.push_back(photo.bytes);
    }
    for (const PPtr<RenderTexture>& frame : frames)
    {
        // The frames were kept as textures during the story, so they can be read one by one now.
        Photo photo(*frame);
        photo.data.Update(true);
        pictures.push_back(photo.bytes);
    }
    photos.clear();
    return pictures;
}

/// What OpenGL has drawn for each story.
std::map<Story, FrameStoriesTest::Pictures> s_Drawn;

// Counts pixels, not channels: one channel that is off by more than 8 is enough, and the rest of
// that pixel is skipped. So 200 and 208 are alike, but 200 and 209 are not. Pictures of different
// sizes count as different in every byte, and the loop doesn't run.
size_t CountDifferences(const std::string& one, const std::string& other)
{
    size_t count = one.size() == other.size() ? 0 : one.size();
    for (size_t i = 0; i < one.size() && count < one.size(); i += 4)
        for (size_t channel = 0; channel < 4; ++channel)
            if (std::abs(int(uint8_t(one[i + channel])) - int(uint8_t(other[i + channel]))) > 8)
            {
                ++count;
                break;
            }
    return count;
}
} // namespace

TEST_P(FrameStoriesTest, ShowWhatWasThereWhenTheyWereDrawn)
{
    const bool isFirst = !GetParam().isMetal && GetParam().mode == kGfxThreadingModeDirect;
    // The function returns what went wrong, with the story's text in front, or an empty string if
    // all is well.
    TellStories({.count = 10, .length = 40},
                [&](const Story& steps) -> std::string
                {
                    std::string text;
                    // The patient telling comes first and sets the standard. Both write the same
                    // text, as they follow the same steps.
                    const Pictures patient = Tell(steps, true, text), hurried = Tell(steps, false, text);
                    const std::string told = log.TakeText().c_str();
                    if (!told.empty())
                        return text + "the log says: " + told;
                    // On one device the bytes must be equal, with no tolerance: only the waiting
                    // differs between the two.
                    for (size_t i = 0; i < patient.size(); ++i)
                        if (patient[i] != hurried[i])
                            return text + "picture " + std::to_string(i) + " of " + std::to_string(patient.size()) +
                                   " is another one in a hurry";
                    if (isFirst)
                        s_Drawn[steps] = patient;
                    else if (const auto drawn = s_Drawn.find(steps); drawn != s_Drawn.end())
                        for (size_t i = 0; i < patient.size(); ++i)
                            if (const size_t count = CountDifferences(patient[i], drawn->second[i]); count > 12)
                                return text + "picture " + std::to_string(i) + " of " + std::to_string(patient.size()) +
                                       " isn't as on OpenGL: " + std::to_string(count) + " pixels";
                    return "";
                });
}
// The device without threads on OpenGL has to stay first, because the others are compared with the
// pictures that it leaves behind.
INSTANTIATE_TEST_SUITE_P(Devices, FrameStoriesTest,
                         testing::Values(DrawingWay{"OpenGL", false, kGfxThreadingModeDirect},
                                         DrawingWay{"OpenGLOnItsThread", false, kGfxThreadingModeThreaded},
                                         DrawingWay{"OpenGLByJobs", false, kGfxThreadingModeLegacyJobs},
                                         DrawingWay{"Metal", true, kGfxThreadingModeDirect},
                                         DrawingWay{"MetalOnItsThread", true, kGfxThreadingModeThreaded},
                                         DrawingWay{"MetalByJobs", true, kGfxThreadingModeNativeJobs}),
                         [](const auto& way) { return way.param.name; });
