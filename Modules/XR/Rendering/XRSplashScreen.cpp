/*
 * Shows a picture in the headset while the first scene loads, one step per call of
 * UpdateXRSplashScreen. The first step places the camera, puts up the picture and starts the load,
 * with the scene's activation held back. Later steps wait until the picture has had its time and
 * the scene is ready, hide the picture, and then let the scene in. One static object holds all
 * this state, and destroying it early still gets the first scene going, unless the player itself
 * is ending.
 */
#include "Modules/XR/Rendering/XRSplashScreen.h"

#include "Modules/XR/Tracking/XRNodeTracker.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/AsyncOperation.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/PlayerStartup.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <memory>
#include <numbers>

// Prefers the picture made for headsets and falls back to the landscape background. Returns null
// when neither is set.
static Texture2D* FindSplashImage()
{
    const SplashScreenSettings& settings = GetPlayerSettings().splashScreen;
    if (Texture2D* const image = settings.m_VirtualRealitySplashScreen)
        return image;
    return settings.m_SplashScreenBackgroundLandscape;
}

bool HasXRSplashImage()
{
    // FindSplashImage needs the settings, so their existence is checked first.
    return GetPlayerSettingsPtr() && FindSplashImage();
}

namespace
{
class SplashScreen
{
public:
    explicit SplashScreen(bool followsHead);
    SplashScreen(const SplashScreen&) = delete;
    ~SplashScreen();

    /// Returns false when it is over.
    bool Update();

private:
    void Start();
    void ShowImage();
    void FollowHead();
    bool IsFirstSceneReady() const;

    // In seconds, counted from the end of Start. It is the least time; a slow load prolongs it.
    static constexpr double kDuration = 4.5;
    // How far the picture lies from the root along the root's z axis.
    static constexpr float kDistance = 2;

    const bool m_FollowsHead;
    // These may be destroyed from outside, for instance when the first scene comes in, so they are
    // checked for null before later use.
    PPtr<GameObject> m_CameraObject;
    PPtr<GameObject> m_RootObject;
    PPtr<Material> m_Material;
    PPtr<Mesh> m_Mesh;
    // Holds a reference, which the destructor releases.
    AsyncOperation* m_FirstSceneLoad = nullptr; // also null if scripts load the first scene
    bool m_HasStarted = false;
    bool m_IsShowing = true;
    // Remembers between updates that the picture is on its way, which lowers the angle at which
    // FollowHead stops.
    bool m_IsTurning = false;
    double m_EndTime = 0;
};

std::unique_ptr<SplashScreen> s_SplashScreen;
// True only while EndXRSplashScreenWithPlayer destroys the splash screen. It keeps the destructor
// from starting or activating a scene.
bool s_IsPlayerEnding;

Transform& GetTransformOf(const PPtr<GameObject>& object)
{
    return *object->GetTransform();
}
} // namespace

// Makes only the camera and an empty root. The picture follows in the first Update, once the
// camera has the head's pose.
SplashScreen::SplashScreen(bool followsHead) : m_FollowsHead(followsHead)
{
    constexpr int32_t kUILayer = 5;
    m_CameraObject = CreateActiveGameObjectWithComponents("camera", {"Transform", "Camera"});
    m_RootObject = CreateActiveGameObjectWithComponents("SplashRootObject", {"Transform"});
    m_CameraObject->SetLayer(kUILayer);
    auto& camera = *m_CameraObject->GetComponent<Camera>();
    camera.SetClearFlags(kCameraClearSolidColor);
    camera.SetBackgroundColor(GetPlayerSettings().splashScreen.m_SplashScreenBackgroundColor);
    GetTransformOf(m_RootObject).SetPositionAndRotation(Vector3f::kZero, Quaternionf::kIdentity);
}

// Also runs when the splash screen is cut short, at any stage, so it must leave the first scene
// loading and free to appear.
SplashScreen::~SplashScreen()
{
    for (const PPtr<GameObject>& object : {m_CameraObject, m_RootObject})
        if (GameObject* const living = object)
            DestroyObjectHighLevel(living);
    // The quad goes with the root, its parent. The material and the mesh were created by ShowImage
    // for this quad and are destroyed separately.
    if (Material* const material = m_Material)
        DestroyObjectHighLevel(material);
    if (Mesh* const mesh = m_Mesh)
        DestroyObjectHighLevel(mesh);
    if (s_IsPlayerEnding)
        return; // the scene that is loading ends with all other operations
    // Destroyed before the first Update, nothing has asked for the first scene yet. Without this
    // the game would have none.
    if (!m_HasStarted)
        m_FirstSceneLoad = PlayerLoadFirstScene(true);
    if (!m_FirstSceneLoad)
        return;
    // A load that is still held back would otherwise wait forever, as nobody else holds this
    // operation to let it go on.
    m_FirstSceneLoad->SetAllowSceneActivation(true);
    m_FirstSceneLoad->Release();
}

bool SplashScreen::Update()
{
    if (!m_CameraObject)
        return false; // the first scene has taken its place
    const double now = GetTimeManager().GetRealtimeSinceStartup();
    // The camera's present pose is the starting value, since the results of the two attempts below
    // aren't checked.
    Vector3f position = GetTransformOf(m_CameraObject).GetPosition();
    Quaternionf rotation = GetTransformOf(m_CameraObject).GetRotation();
    constexpr uint32_t kCenterEye = 2;
    XRNodeTracker::Get().TryGetPosition(kCenterEye, &position);
    XRNodeTracker::Get().TryGetRotation(kCenterEye, &rotation);
    GetTransformOf(m_CameraObject).SetPositionAndRotation(position, rotation);

    // Returns at once, because `now` was taken before the load began and m_EndTime is set only in
    // Start.
    if (!m_HasStarted)
    {
        Start();
        return true;
    }
    // Both the time and the load must be through. A scene that is ready after 2 seconds waits
    // until 4.5; one that needs 10 keeps the picture for 10. Once the picture is hidden, only the
    // time counts, and that has passed.
    if (now < m_EndTime || (m_IsShowing && !IsFirstSceneReady()))
    {
        if (m_FollowsHead)
            FollowHead();
        return true;
    }
    // Happens once. The frame after it shows the bare background, and activation is allowed only
    // in the next update.
    if (std::exchange(m_IsShowing, false))
    {
        if (m_RootObject)
            m_RootObject->SetActive(false);
        return true;
    }
    // Scripts load the first scene, so there is nothing to wait for.
    if (!m_FirstSceneLoad)
        return false;
    m_FirstSceneLoad->SetAllowSceneActivation(true);
    return !m_FirstSceneLoad->IsDone();
}

void SplashScreen::Start()
{
    m_HasStarted = true;
    ShowImage();
    m_FirstSceneLoad = PlayerLoadFirstScene(true);
    // Otherwise the scene could appear before the picture has had its time.
    if (m_FirstSceneLoad)
        m_FirstSceneLoad->SetAllowSceneActivation(false);
    m_EndTime = GetTimeManager().GetRealtimeSinceStartup() + kDuration; // the load has set it back
}

bool SplashScreen::IsFirstSceneReady() const
{
    constexpr float kWaitsToAppear = 0.9F;
    // A load that is held back isn't done, so its progress has to tell. Without a load, only the
    // duration counts.
    return !m_FirstSceneLoad || m_FirstSceneLoad->IsDone() || m_FirstSceneLoad->GetProgress() >= kWaitsToAppear;
}

void SplashScreen::ShowImage()
{
    GameObject* const quad = CreateActiveGameObjectWithComponents("Quad", {"Transform", "MeshFilter", "MeshRenderer"});
    const Texture2D* const image = FindSplashImage();
    if (Mesh* const square = GetBuiltinResourceManager().GetResource<Mesh>("Quad.fbx"))
    {
        // The colours are written into a copy, since the built-in square is shared with others.
        m_Mesh = CloneObject(*square);
        const dynamic_array<ColorRGBAf> colors(m_Mesh->GetVertexCount(), ColorRGBAf(0.5F, 0.5F, 0.5F, 0.5F));
        m_Mesh->SetColors(colors.data(), colors.size()); // the shader doubles them
        quad->GetComponent<MeshFilter>()->SetSharedMesh(m_Mesh);
    }
    if (Shader* const shader = GetShaderNameRegistry().FindShader("Hidden/Internal-GUITexture"))
    {
        Material* const material = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
        material->SetTexture(FastPropertyName("_MainTex"), image);
        m_Material = material;
        quad->GetComponent<Renderer>()->SetMaterial(material->GetInstanceID(), 0);
    }
    // An image of 1024x512 gives a scale of (2, 1, 1). Without an image the quad stays square.
    const float aspect = image ? float(image->GetDataWidth()) / float(image->GetDataHeight()) : 1;
    Transform& transform = *quad->GetTransform();
    transform.SetParent(&GetTransformOf(m_RootObject));
    // The place is relative to the root, so turning the root swings the picture around the head.
    transform.SetLocalPosition(Vector3f(0, 0, kDistance));
    transform.SetLocalScale(Vector3f(aspect, 1, 1));
}

/// Once the head has turned away, the picture comes after it, smoothly, until it is in front again.
void SplashScreen::FollowHead()
{
    // The picture starts to turn beyond 7.5 degrees and stops at about 0.94. Each update closes 5
    // percent of the gap: from 8 degrees it goes to 7.6, then 7.22, and with a still head it takes
    // about 42 updates. A single limit would stop it at 7.5, to start again at the next small
    // movement.
    constexpr float kFarthest = 7.5F * std::numbers::pi_v<float> / 180, kNearEnough = kFarthest / 8, kShare = 0.05F;
    if (!m_RootObject)
        return;
    const Transform& camera = GetTransformOf(m_CameraObject);
    Transform& root = GetTransformOf(m_RootObject);
    const float angle = AngularDistance(root.GetRotation(), camera.GetRotation());
    m_IsTurning = angle > (m_IsTurning ? kNearEnough : kFarthest);
    // The position follows at once; only the rotation lags behind.
    root.SetPositionAndRotation(camera.GetPosition(), m_IsTurning
                                                          ? Slerp(root.GetRotation(), camera.GetRotation(), kShare)
                                                          : root.GetRotation());
}

void BeginXRSplashScreen(bool followsHead)
{
    if (!s_SplashScreen)
        s_SplashScreen = std::make_unique<SplashScreen>(followsHead);
}

void UpdateXRSplashScreen()
{
    // Destroyed out here, after Update has returned, and not within its own method.
    if (s_SplashScreen && !s_SplashScreen->Update())
        s_SplashScreen.reset();
}

void DestroyXRSplashScreen()
{
    s_SplashScreen.reset();
}

void EndXRSplashScreenWithPlayer()
{
    // Set only around the reset, so that a later splash screen would again hand over to the first
    // scene.
    s_IsPlayerEnding = true;
    s_SplashScreen.reset();
    s_IsPlayerEnding = false;
}
