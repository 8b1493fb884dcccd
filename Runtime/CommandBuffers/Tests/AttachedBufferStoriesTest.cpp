/*
 * Random steps record into four command buffers, clear them, attach them to events of two cameras
 * and a lamp and take them off again, with frames rendered in between. Each step changes the
 * engine's objects and, next to them, the lists commands and attached, which remember what should
 * be there. In the end FindDifference takes a picture, replays the lists with other buffers and
 * compares. Engine and lists have to be kept in step, since a change that reaches just one of them
 * can show up as a difference.
 */
#include "GameData/Mesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoryCast.h"

#include <algorithm>
#include <gtest/gtest.h>

// Command buffers change while cameras and a lamp run them. In the end they do what new ones do, which were recorded
// like that and attached in that order.

namespace
{
// Each entry has a name, the number of its values and a setter for them. The 3 of the rectangle
// has to match kParts, which is indexed with the value.
constexpr StoryProperty<Camera> kCameraProperties[] = {
    {"path", 2,
     [](Camera& camera, int value) { camera.SetRenderingPath(value ? kRenderPathDeferred : kRenderPathForward); }},
    {"HDR", 2, [](Camera& camera, int value) { camera.SetHDR(value != 0); }},
    {"into a texture", 2, [](Camera& camera, int value) { camera.SetForceIntoRT(value != 0); }},
    {"rectangle", 3,
     [](Camera& camera, int value)
     {
         constexpr Rectf kParts[] = {{0, 0, 1, 1}, {0, 0, 0.5F, 1}, {0.5F, 0.25F, 0.5F, 0.5F}};
         camera.SetNormalizedViewportRect(kParts[value]);
     }},
    {"disabled", 2, [](Camera& camera, int value) { camera.SetEnabled(value == 0); }},
};

constexpr CameraEvent kCameraEvents[] = {kBeforeForwardOpaque, kAfterForwardOpaque, kAfterSkybox,
                                         kBeforeForwardAlpha,  kAfterForwardAlpha,  kBeforeImageEffects,
                                         kAfterImageEffects,   kAfterEverything};
constexpr LightEvent kLampEvents[] = {kAfterShadowMap, kAfterShadowMapPass, kBeforeScreenspaceMask};

struct Command
{
    int kind, value;
};
/// Those behind them go on in a texture.
constexpr int kKindsInPlace = 3, kKindCount = 5;

constexpr size_t kBufferCount = 4, kCameraCount = 2;
// Owners 0 and 1 are the cameras and 2 is the lamp, so loops over all owners run up to and
// including this one.
constexpr size_t kOfLamp = kCameraCount; ///< an owner
constexpr size_t kForLamp = 0;           ///< the only buffer that the lamp runs, which stays in its place

// One entry stands for one call of Attach, in the order of the calls, so a buffer that is attached
// twice to the same event has two entries.
struct Attachment
{
    size_t owner;
    int event;
    size_t buffer;
};

using BufferRef = SharedObjectRef<RenderingCommandBuffer>;
BufferRef MakeBuffer()
{
    return Adopt(NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer));
}

struct AttachedBufferStoriesTest : testing::Test, RenderingSystem
{
    AttachedBufferStoriesTest() : RenderingSystem(64, 48)
    {
        AddEngineShader("Clear"); // with which Metal clears a part
        GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");
        GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
        GetRenderSettings().ApplyRenderSettings();
        const Material& stone = *Material::CreateMaterial(AddShaderFile("Samples/Shaders/Lit.shader"), 0);
        const Material& slide =
            *Material::CreateMaterial(AddShaderFile("Runtime/CommandBuffers/Tests/Commands.shader"), 0);
        AddMeshObject(cube, stone, {0, -1, 0}, {6, 1, 6});
        AddMeshObject(cube, stone, {-0.8F, 0.2F, 0}, {0.7F, 1.2F, 0.7F});
        AddMeshObject(cube, slide, {0.9F, 0.6F, 0.5F}, {1.5F, 1.2F, 0.2F});
        for (RenderTexture*& texture : textures)
        {
            texture = MakeObject<RenderTexture>();
            texture->Reset();
            texture->AwakeFromLoad(kAwakeInstantiated);
            texture->SetWidth(32);
            texture->SetHeight(24);
            texture->SetDepthStencilFormat(kFormatD24_UNorm_S8_UInt);
            texture->Create();
        }
        vase.SetForceRenderingOff(true);
        lamp.SetType(kLightDirectional);
        lamp.SetShadows(kShadowHard);
        lamp.GetTransform().SetLocalRotation(EulerToQuaternion({0.9F, 0.5F, 0}));
        float depth = 0;
        // The first camera gets x 0 and depth 1, the second x 0.3 and depth 2. The different
        // depths settle which of them draws over the other where their rectangles overlap.
        cameras.MakeAll(
            [&]() -> Camera&
            {
                Camera& camera = Add<Camera>(MakeGameObject("Eye", {0.3F * depth, 0.7F, -4}));
                camera.SetDepth(++depth);
                return camera;
            });
        // FindDifference hands back the text of the log as a fault, so what the first frame writes
        // there has to be taken out before a story begins.
        Look();
        log.TakeText(); // there are no scripts
    }

    // What is recorded depends on the command alone. That lets FindDifference record the same
    // again from the remembered commands.
    void Record(RenderingCommandBuffer& buffer, const Command& command) const
    {
        static const FastPropertyName s_Tint("_Tint"), s_Seen("_Seen"), s_Color("_Color");
        // Values 0 to 3 give 0, 1/3, 2/3 and 1. With value 3 the cube stands at x 0.5 and y 0.8,
        // with value 0 at x -1 and y 0.3.
        const auto part = float(command.value) / 3;
        Matrix4x4f place;
        place.SetTRS({1.5F * part - 1, 0.3F + 0.5F * part, -0.5F}, Quaternionf::kIdentity, {0.4F, 0.5F, 0.4F});
        ShaderPropertySheet properties(kMemRenderer);
        properties.SetVector(s_Color, {part, 1 - part, 1, 1});
        switch (command.kind)
        {
        case 0:
            return buffer.AddDrawMesh(place, &cube, &paint, 0, 0, &properties);
        case 1:
            return buffer.AddSetGlobalVector(s_Tint, {1, part, 1, 1});
        case 2:
            return buffer.AddDrawRenderer(vase, &paint, 0, 0);
        case 3:
            buffer.AddBlit({kBuiltinRTCameraTarget}, Of(0), nullptr, -1, {1, 1}, {0, 0}, 0, 0);
            return buffer.AddSetGlobalTexture(s_Seen, Of(0), kRenderTextureDefault);
        default:
            buffer.AddSetRenderTarget(Of(1), {}, {});
            buffer.AddClearRenderTarget(kGfxClearAll, {part, 0.5F, 0, 1}, 1, 0);
            buffer.AddDrawMesh(place, &cube, &paint, 0, 0, &properties);
            return buffer.AddSetGlobalTexture(s_Seen, Of(1), kRenderTextureDefault);
        }
    }
    RenderTargetIdentifier Of(size_t texture) const
    {
        return RenderTargetIdentifier::Of(textures[texture]->GetInstanceID());
    }

    // Cameras hand out their events directly, while those of the lamp are part of its shared data
    // and are reached through Modify. The callers needn't know which owner they have.
    template <class Function>
    void ChangeEvents(size_t owner, const Function& change)
    {
        if (owner == kOfLamp)
            lamp.Modify(Light::kStoreOnly, [&](SharedLightData& data) { change(data.commandBuffers); });
        else
            change(cameras.members[owner].owner->GetRenderEvents());
    }
    void Attach(const Attachment& what, RenderingCommandBuffer& buffer)
    {
        ChangeEvents(what.owner, [&](CommandBufferEvents& events) { events.AddCommandBuffer(what.event, buffer); });
    }
    // This empties only the lists of the engine. FindDifference still needs attached afterwards,
    // and Begin clears that one itself.
    void RemoveAll()
    {
        for (size_t owner = 0; owner <= kOfLamp; ++owner)
            ChangeEvents(owner, [](CommandBufferEvents& events) { events.RemoveAllCommandBuffers(); });
    }

    void Begin()
    {
        cameras.ForgetValues();
        cameras.SetAll();
        RemoveAll();
        attached.clear();
        for (size_t i = 0; i < kBufferCount; ++i)
        {
            buffers[i] = MakeBuffer();
            commands[i].clear();
        }
    }
    void ChangeBuffers(ToldStory& story);
    void Change(ToldStory& story);
    Picture Look();
    std::string FindDifference();
    void End() {}

    // These are initialised from top to bottom, after the RenderingSystem base and before the body
    // of the constructor. The vase needs cube and paint, so they stay above it.
    Mesh& cube = MakeMesh(GameData::CubeMesh());
    const Material& paint = *Material::CreateMaterial(AddEngineShader("UnlitColor"), 0);
    MeshRenderer& vase = AddMeshObject(cube, paint, {0.1F, 0.8F, -0.8F}, {0.3F, 0.5F, 0.3F});
    Light& lamp = Add<Light>(MakeGameObject("Lamp", {0, 0, 0}));
    RenderTexture* textures[2] = {};
    StoryCast<Camera, std::size(kCameraProperties)> cameras{"camera", kCameraProperties, kCameraCount};
    BufferRef buffers[kBufferCount];
    std::vector<Command> commands[kBufferCount];
    std::vector<Attachment> attached;
};

void AttachedBufferStoriesTest::ChangeBuffers(ToldStory& story)
{
    const auto index = size_t(story.Pick(int(kBufferCount)));
    const size_t owner = index == kForLamp ? kOfLamp : size_t(story.Pick(int(kCameraCount)));
    const int event = owner == kOfLamp ? int(story.Pick(kLampEvents)) : int(story.Pick(kCameraEvents));
    const Command command = {story.Pick(index == kForLamp ? kKindsInPlace : kKindCount), story.Pick(4)};
    // Mirrors a removal: every entry of this owner and event that isGone accepts is dropped,
    // duplicates too, and the others keep their order.
    const auto forget = [&](const auto& isGone)
    {
        std::erase_if(attached, [&](const Attachment& each)
                      { return each.owner == owner && each.event == event && isGone(each); });
    };
    // Of 12 numbers, 0 to 2 take something away, 3 to 6 attach and the other five record, so
    // buffers tend to fill up.
    switch (story.Pick(12))
    {
    case 0:
        story.Tell("buffer %zu is cleared", index);
        buffers[index]->Clear();
        return commands[index].clear();
    case 1:
        story.Tell("owner %zu loses buffer %zu at %d", owner, index, event);
        ChangeEvents(owner,
                     [&](CommandBufferEvents& events) { events.RemoveCommandBuffer(event, buffers[index].Get()); });
        return forget([&](const Attachment& each) { return each.buffer == index; });
    case 2:
        story.Tell("owner %zu loses all buffers at %d", owner, event);
        ChangeEvents(owner, [&](CommandBufferEvents& events) { events.RemoveCommandBuffers(event); });
        return forget([](const Attachment&) { return true; });
    case 3:
    case 4:
    case 5:
    case 6:
        story.Tell("owner %zu runs buffer %zu at %d", owner, index, event);
        Attach(attached.emplace_back(owner, event, index), *buffers[index]);
        return;
    default:
        // Buffers that are attached already get commands too, and the next frame has to show them
        // without a new call of Attach.
        story.Tell("buffer %zu gets command %d, with %d", index, command.kind, command.value);
        commands[index].push_back(command);
        return Record(*buffers[index], command);
    }
}

void AttachedBufferStoriesTest::Change(ToldStory& story)
{
    const int who = story.Pick(10);
    if (who == 0)
        SeeFrame(
            story, [this] { Look(); }, [&] { ChangeBuffers(story); });
    else if (who <= 2)
        cameras.Change(story);
    else
        ChangeBuffers(story);
}

Picture AttachedBufferStoriesTest::Look()
{
    // Global properties outlast the frame in which a buffer sets them. Without this, a picture
    // would depend on the ones before it.
    GetGlobalShaderProperties().sheet.SetVector(FastPropertyName("_Tint"), {1, 1, 1, 1});
    GetGlobalShaderProperties().sheet.SetTexture(FastPropertyName("_Seen"), GetBuiltinWhiteTexture());
    window.Activate();
    // Disabled cameras and small rectangles leave parts of the window undrawn, which would
    // otherwise keep the last picture.
    GetGfxDevice()->Clear(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
    RenderFrame();
    return window.GetPicture();
}

std::string AttachedBufferStoriesTest::FindDifference()
{
    const Picture seen = Look();
    const auto isSame = [&] { return seen.LooksLike(Look()); };
    if (!isSame())
        return "it looks different a frame later";
    RemoveAll();
    // The reference from Adopt ends with the statement, so it is the one held by the events that
    // keeps the copy alive. A buffer with two attachments gets two copies.
    for (const Attachment& each : attached)
        Attach(each, *Adopt(NewWithLabel<RenderingCommandBuffer>(kMemRenderer, *buffers[each.buffer], kMemRenderer)));
    if (!isSame())
        return "it looks different with copies of the buffers";
    RemoveAll();
    for (const Attachment& each : attached)
    {
        BufferRef buffer = MakeBuffer();
        bool isInPlace = true;
        // Kinds 0, 1, 4, 0 end up in three buffers: one with 0, one with 1 and one with 4 and the
        // last 0. From kind 3 on, commands change the target, which the following ones in the same
        // buffer rely on, so they stay together. If all are in place, the last buffer attached is
        // empty.
        for (const Command& command : commands[each.buffer])
        {
            Record(*buffer, command);
            isInPlace = isInPlace && command.kind < kKindsInPlace;
            if (!isInPlace)
                continue;
            Attach(each, *buffer);
            buffer = MakeBuffer();
        }
        Attach(each, *buffer);
    }
    return isSame() ? log.TakeText().c_str() : "it looks different with new buffers, one for each command";
}
} // namespace

TEST_F(AttachedBufferStoriesTest, CamerasAndLampsRunThemAsTheyHaveBecome)
{
    TellStoriesOf(*this, {.count = 60, .length = 25});
}
