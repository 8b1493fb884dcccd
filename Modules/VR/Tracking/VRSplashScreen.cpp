/*
 * Runs a small splash scene step by step, driven by Update. The first step puts up the picture and
 * may start loading the first scene with its activation held back; later ones turn the picture
 * after the head, fade it and wait for the load. Then the picture is destroyed, and
 * BeginFirstScene is tried in each call until it succeeds and Update returns false. The flags
 * m_Started, m_Showing and m_HasFirstScene tell which step is due. If the first scene was not
 * asked for by then, the destructor loads it, unless the player is quitting.
 */
#include "Modules/VR/Tracking/VRSplashScreen.h"

#include "Modules/VR/VRDevice.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/AsyncOperation.h"
#include "Runtime/Player/Loading/SceneIntegration.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Player/PlayerStartup.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/SplashScreenDrawing.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

static const FastPropertyName s_MainTex("_MainTex");

static const SplashScreenSettings& GetSettings()
{
    return GetPlayerSettings().splashScreen;
}

static Texture2D* GetSplashImage()
{
    return GetSettings().m_VirtualRealitySplashScreen;
}

bool VRSplashScreen::IsWanted()
{
    return GetSettings().GetShowSplashScreen() || GetSplashImage();
}

// --- Beginning and end ---

VRSplashScreen::VRSplashScreen(VRDevice& device, const VRSplashSettings& settings)
    : m_Device(device)
    , m_Settings(settings)
    , m_BackgroundColor(GetSplashImage() ? ColorRGBAf::kClear : GetSplashScreenBackgroundColor(nullptr))
{
    GameObject* const cameraObject = CreateActiveGameObjectWithComponents("camera", {"Transform", "Camera"});
    GameObject* const rootObject = CreateActiveGameObjectWithComponents("SplashRootObject", {"Transform"});
    // Either both objects are stored or neither. Without them the first Update returns false, and
    // the destructor goes on to the first scene.
    if (!cameraObject || !rootObject)
        return;
    cameraObject->GetTransform()->SetPosition(settings.cameraPosition);
    rootObject->GetTransform()->SetPosition(settings.cameraPosition);
    Camera& camera = *cameraObject->GetComponent<Camera>();
    camera.SetClearFlags(kCameraClearSolidColor);
    camera.SetBackgroundColor(m_BackgroundColor);
    m_CameraObject = cameraObject;
    m_RootObject = rootObject;
}

VRSplashScreen::~VRSplashScreen()
{
    if (m_Quad)
        DeleteObjectInternal(m_Quad);
    if (m_Material)
        DeleteObjectInternal(m_Material);
    const InputManager& input = GetInputManager();
    const bool isPlayerEnding = input.IsQuitRequested() || input.ShouldQuit();
    if (!m_HasFirstScene && !isPlayerEnding)
        m_FirstSceneLoad = PlayerLoadFirstScene(true);
    LetGoOfFirstScene();
}

void VRSplashScreen::LetGoOfFirstScene()
{
    if (!m_FirstSceneLoad)
        return;
    // A load that is held back wouldn't finish, so it is let through before the reference goes.
    // The pointer is cleared because BeginFirstScene and the destructor both come here.
    m_FirstSceneLoad->SetAllowSceneActivation(true);
    std::exchange(m_FirstSceneLoad, nullptr)->Release();
}

bool VRSplashScreen::Update()
{
    constexpr int32_t kEscape = 27;
    InputManager& input = GetInputManager();
    if (m_Settings.escapeQuits && input.GetKey(kEscape))
    {
        input.RequestQuit(0);
        return false;
    }
    // A missing camera ends the splash screen only before the first scene was asked for. Later the
    // camera may go because that scene takes over, and BeginFirstScene still has to finish.
    if (!m_CameraObject && !m_HasFirstScene)
        return false;
    const double now = GetTimeSinceStartup();
    if (!m_Started)
    {
        Start(now);
        return true;
    }
    if (!m_Showing)
        return !BeginFirstScene();
    if (now < m_FadeStartTime)
    {
        if (m_Settings.followsHead)
            FollowHead(now);
        return true;
    }
    // With a fadeTime of 0 the fade would start at m_EndTime itself, so this branch isn't entered
    // and nothing is divided by 0.
    if (now < m_EndTime)
    {
        SetVisibility(float((m_EndTime - now) / m_Settings.fadeTime));
        return true;
    }
    constexpr float kReadyToBegin = 0.9F;
    // A load whose activation is held back stops at 0.9, so waiting for IsDone alone would never
    // end.
    if (m_FirstSceneLoad && !m_FirstSceneLoad->IsDone() && m_FirstSceneLoad->GetProgress() < kReadyToBegin)
        return true;
    // The quad goes with its parent. BeginFirstScene has to wait for the next call.
    if (m_RootObject)
        DestroyObjectImmediate(m_RootObject);
    m_Showing = false;
    return true;
}

void VRSplashScreen::Start(double now)
{
    ShowImage(1);
    if (m_Settings.loadsFirstSceneAsync)
    {
        m_FirstSceneLoad = PlayerLoadFirstScene(true);
        // Set even if no operation came back, so that neither BeginFirstScene nor the destructor
        // asks for the scene again.
        m_HasFirstScene = true;
        if (m_FirstSceneLoad)
            m_FirstSceneLoad->SetAllowSceneActivation(false);
    }
    // With now = 10, a duration of 4.5 and a fadeTime of 1, the fade starts at 13.5 and ends at
    // 14.5; at 14 the visibility is 0.5. The work above counts towards the duration, as the time
    // was read before it.
    m_FadeStartTime = now + m_Settings.duration - m_Settings.fadeTime;
    m_EndTime = now + m_Settings.duration;
    m_Started = true;
}

/// Returns false while it is still being loaded.
bool VRSplashScreen::BeginFirstScene()
{
    if (m_FirstSceneLoad)
    {
        m_FirstSceneLoad->SetAllowSceneActivation(true);
        if (!m_FirstSceneLoad->IsDone())
            return false;
    }
    m_Device.CallPluginFunction5(); // tells it that the splash screen is over
    // Without an asynchronous load, the first scene is loaded here. The exchange also sets the
    // flag, which keeps the destructor from loading it a second time.
    if (!std::exchange(m_HasFirstScene, true))
    {
        ReplaceLoadedScenes();
        PlayerLoadFirstScene(false);
    }
    LetGoOfFirstScene();
    SendInitialPauseAndFocus();
    return true;
}

// --- The picture ---

void VRSplashScreen::ShowImage(float scale)
{
    Texture2D* texture = GetSplashImage();
    if (Sprite* const logo = texture ? nullptr : static_cast<Sprite*>(GetSettings().m_QuarnSplashLogo))
        texture = logo->RefreshRenderData(Sprite::kUploadBuffers)
                      ? static_cast<Texture2D*>(logo->GetRenderData().texture)
                      : nullptr;
    if (!texture || !m_CameraObject)
        return;
    // The longer side gets the full scale: 1024 by 512 pixels give 1 by 0.5, and 512 by 1024 give
    // 0.5 by 1. A height of 0 counts as 1, to avoid a division by 0.
    const float aspect = float(texture->GetDataWidth()) / float(std::max(texture->GetDataHeight(), 1));
    const float width = std::min(1.0F, aspect) * scale;
    const float height = std::min(1.0F, 1 / aspect) * scale;

    const Vector3f position(0, 0, -3), size(width, height, 1); // as plug-ins have it
    // These integers carry addresses. CallPluginFunction4 turns the first back into a Texture*,
    // hence the cast to that type before; the other two point to locals and hold during the call
    // alone.
    const bool isShownByDevice =
        m_Device.CallPluginFunction4(reinterpret_cast<uint64_t>(static_cast<Texture*>(texture)),
                                     reinterpret_cast<uint64_t>(&position), reinterpret_cast<uint64_t>(&size)) != 0;
    if (isShownByDevice)
        m_CameraObject->GetComponent<Camera>()->SetTargetEye(kStereoTargetNone);
    CreateQuad(*texture, isShownByDevice ? width * 0.5F : width, height);
}

void VRSplashScreen::CreateQuad(Texture& texture, float width, float height)
{
    Shader* const shader = GetShaderNameRegistry().FindShader("Hidden/Internal-GUITexture");
    GameObject* const quad =
        shader ? CreateActiveGameObjectWithComponents("Quad", {"Transform", "MeshFilter", "MeshRenderer"}) : nullptr;
    if (!quad)
        return;
    // Bottom left, bottom right, top left, top right. The triangles 0-3-1 and 3-0-2 share a
    // diagonal and turn the same way, clockwise for a camera that looks along +z.
    constexpr Vector3f kCorners[] = {{-0.5F, -0.5F, 0}, {0.5F, -0.5F, 0}, {-0.5F, 0.5F, 0}, {0.5F, 0.5F, 0}};
    constexpr float kCoordinates[] = {0, 0, 1, 0, 0, 1, 1, 1};
    constexpr uint16_t kIndices[] = {0, 3, 1, 3, 0, 2};
    Mesh& mesh = *Mesh::Create(); // of its own: its colours fade
    mesh.SetHideFlags(kHiddenAndNeverSaved);
    mesh.SetVertices(kCorners, std::size(kCorners));
    mesh.SetUv(0, kCoordinates, 2, std::size(kCorners));
    mesh.SetIndices(kIndices, std::size(kIndices), 0, kPrimitiveTriangles);
    m_Quad = &mesh;
    // Has to come after m_Quad is set, or the new mesh would get no colours.
    SetVisibility(1);
    quad->GetComponent<MeshFilter>()->SetSharedMesh(&mesh);

    Material& material = *Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
    m_Material = &material;
    material.SetTexture(s_MainTex, &texture);
    quad->GetComponent<Renderer>()->SetMaterial(material.GetInstanceID(), 0);
    Transform& transform = *quad->GetTransform();
    transform.SetParent(m_RootObject->GetTransform());
    transform.SetLocalPosition(Vector3f(0, 0, m_Settings.distance));
    transform.SetLocalScale(Vector3f(width, height, 1));
}

void VRSplashScreen::SetVisibility(float visibility)
{
    const float half = visibility * 0.5F; // the shader doubles colours
    const ColorRGBAf color(half, half, half, half);
    const ColorRGBAf colors[] = {color, color, color, color};
    if (m_Quad)
        m_Quad->SetColors(colors, std::size(colors));
    const ColorRGBAf& background = m_BackgroundColor;
    if (m_CameraObject)
        m_CameraObject->GetComponent<Camera>()->SetBackgroundColor(
            ColorRGBAf(background.r * visibility, background.g * visibility, background.b * visibility,
                       background.a * visibility));
}

// --- Where it is ---

/// Turns slowly after the head, as soon as the wearer looks past it.
void VRSplashScreen::FollowHead(double now)
{
    constexpr float kNearAngle = 7.5F; // in degrees
    constexpr float kAcceleration = 0.05F, kGreatestSpeed = 0.05F, kGreatestProgress = 0.05F;
    if (!m_CameraObject || !m_RootObject)
        return;
    Transform& root = *m_RootObject->GetTransform();
    const Transform& camera = *m_CameraObject->GetTransform();
    const Quaternionf head = camera.GetRotation();
    const float elapsed = float(now - std::exchange(m_LastFollowTime, now));
    // The first call puts the picture straight before the head. It also sets m_LastFollowTime, so
    // that the next elapsed time is a real one.
    Quaternionf target = head;
    if (std::exchange(m_FollowInitialised, true))
    {
        const Quaternionf present = root.GetRotation();
        const float cosine =
            Dot(RotateVectorByQuat(head, Vector3f::kZAxis), RotateVectorByQuat(present, Vector3f::kZAxis));
        // Rounding can push the cosine slightly past 1, where acos gives NaN.
        const float angle = std::acos(std::clamp(cosine, -1.0F, 1.0F)) * 180 / std::numbers::pi_v<float>;
        // m_FollowProgress is the share of the remaining turn that one call makes. Beyond 7.5
        // degrees the speed grows from 0 to 0.05 within a second, and the share reaches its limit
        // of 0.05 after about 1.5 seconds. Nearer than that it brakes in proportion to the angle:
        // at 4 degrees by 0.2 per second.
        const float acceleration = angle < kNearAngle ? -kAcceleration * angle : kAcceleration;
        m_FollowSpeed = std::clamp(m_FollowSpeed + acceleration * elapsed, -kGreatestSpeed, kGreatestSpeed);
        m_FollowProgress += m_FollowSpeed * elapsed;
        // The speed is cleared as well, since a negative rest would delay the next start.
        if (m_FollowProgress < 0)
            m_FollowProgress = m_FollowSpeed = 0;
        m_FollowProgress = std::min(m_FollowProgress, kGreatestProgress);
        target = Slerp(present, head, m_FollowProgress);
    }
    Vector3f euler = QuaternionToEuler(target);
    euler.z = 0; // it stays level
    // The root was created without a parent, so the camera's world position serves as its local
    // one. The position follows at once; the turn alone lags behind.
    root.SetLocalPositionAndRotation(camera.GetPosition(), EulerToQuaternion(euler));
}
