#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Vector3f.h"

class AsyncOperation;
class GameObject;
class Material;
class Mesh;
class Texture;
class VRDevice;

struct VRSplashSettings
{
    bool followsHead = true;          ///< else the picture stays where it is
    bool loadsFirstSceneAsync = true; ///< while the picture is shown
    double duration = 4.5;            ///< in seconds, with the fade
    float distance = 1;               ///< from the wearer
    Vector3f cameraPosition = Vector3f::kZero;
    double fadeTime = 0;
    bool escapeQuits = false;
};

/// Shows a picture before the wearer of a head-mounted display until the game's first scene is there. It is a scene of
/// its own: a camera and a quad. The first scene takes its place.
///
///     if (!splash->Update())   // once a frame
///         splash.reset();
///
/// Destroying it earlier starts the game at once, unless the player is quitting. Main thread only.
class VRSplashScreen
{
public:
    /// Whether the game wants a splash screen, or has a picture for it.
    static bool IsWanted();

    VRSplashScreen(VRDevice& device, const VRSplashSettings& settings);
    VRSplashScreen(const VRSplashScreen&) = delete;
    ~VRSplashScreen();

    /// Moves the picture on. Returns false when it is over.
    bool Update();

private:
    void Start(double now);
    void ShowImage(float scale);
    void CreateQuad(Texture& texture, float width, float height);
    void SetVisibility(float visibility);
    void FollowHead(double now);
    bool BeginFirstScene();
    void LetGoOfFirstScene();

    VRDevice& m_Device;
    const VRSplashSettings m_Settings;
    PPtr<GameObject> m_CameraObject;
    PPtr<GameObject> m_RootObject; // before the head; has the quad
    PPtr<Mesh> m_Quad;
    PPtr<Material> m_Material;
    ColorRGBAf m_BackgroundColor;
    AsyncOperation* m_FirstSceneLoad = nullptr;
    bool m_Started = false;
    bool m_Showing = true;
    bool m_HasFirstScene = false; // it is loading, or there
    double m_FadeStartTime = 0;
    double m_EndTime = 0;
    // How far the picture has to turn after the head
    bool m_FollowInitialised = false;
    float m_FollowProgress = 0;
    float m_FollowSpeed = 0;
    double m_LastFollowTime = 0;
};
