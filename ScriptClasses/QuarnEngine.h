#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "Host/ScriptingRuntime/Class.h"
#include "Host/ScriptingRuntime/ExternalCall.h"
#include "Host/ScriptingRuntime/System.h"
#include "Host/ScriptingRuntime/Thread.h"
#include "ScriptClasses/Values.h"

/// The player's classes as scripts see them. What a wrapper here lacks, a script reaches through an InternalCall: the
/// engine's sources whose names end in "Calls.cpp" list them, with what they take and give.
namespace QuarnEngine
{

using namespace Scripting;
using System::Array;
using System::IEnumerator;
using System::List;
using System::String;
using System::Type;

struct GameObject;
struct Transform;

/// The wrapper of one of the player's objects, which may be gone while scripts still hold the wrapper: then calls throw
/// a System.NullReferenceException without a message.
struct Object : System::Object
{
    Object() {}

    /// Returns false for null, too: `if (Object::Exists(target))`.
    static bool Exists(const Object* object) { return object && object->m_CachedPtr; }

    std::string GetName();
    void SetName(std::string_view name);
    int32_t GetInstanceID();
    String* ToString() override;

    /// Destroys an object after a delay in seconds. Components are switched off at once.
    static void Destroy(Object* object, float delay = 0);
    static void DestroyImmediate(Object* object);
    static void DontDestroyOnLoad(Object* object);

    /// A copy of a game object with its children, a component with its game object, or an asset. Of scripts, the copy
    /// takes along the fields that are stored. Use what is returned: the original of a prefab is in no scene, and what
    /// changes it is seen only in later copies.
    template <class T>
    static T* Instantiate(T* original)
    {
        return static_cast<T*>(Clone(original));
    }

    template <class T>
    static T* Instantiate(T* original, const Vector3& position, const Quaternion& rotation)
    {
        return static_cast<T*>(Clone(original, position, rotation));
    }

    /// Makes a copy that lies in the parent as the original lies in its own.
    template <class T>
    static T* Instantiate(T* original, Transform* parent)
    {
        return static_cast<T*>(Clone(original, parent));
    }

    /// Finds all objects of a class, or of classes derived from it, in the loaded scenes.
    template <class T>
    static Array<T*>* FindObjectsOfType(bool includeInactive = false)
    {
        return static_cast<Array<T*>*>(FindObjectsOfType(Type::Of<T>(), includeInactive));
    }

private:
    static TrenoxArray* FindObjectsOfType(Type* type, bool includeInactive);
    static Object* Clone(Object* original);
    static Object* Clone(Object* original, const Vector3& position, const Quaternion& rotation);
    static Object* Clone(Object* original, Transform* parent);

    void* m_CachedPtr; // belongs to the player; no constructor may touch it
};

struct Component : Object
{
    using MadeByPlayer = void; ///< GameObject::AddComponent makes them

    Component() {}

    GameObject* GetGameObject();
    Transform* GetTransform();

    template <class T>
    T* GetComponent();
    template <class T>
    T* GetComponentInChildren(bool includeInactive = false);
    template <class T>
    T* GetComponentInParent(bool includeInactive = false);

    /// Calls a declared method of all scripts on the game object. The value may be null. Where no script has the method
    /// or the game object is inactive, nothing happens, and nothing is logged.
    void SendMessage(std::string_view method, System::Object* value = nullptr);
};

struct Behaviour : Component
{
    Behaviour() {}

    bool IsEnabled();
    void SetEnabled(bool enabled);
    /// Returns whether the component is enabled, and on an active game object.
    bool IsActiveAndEnabled() { return CallEngine<"QuarnEngine.Behaviour::get_isActiveAndEnabled", bool>(this); }
};

enum class PrimitiveType : int32_t
{
    kSphere,
    kCapsule,
    kCylinder,
    kCube,
    kPlane,
    kQuad,
};

struct GameObject : Object
{
    GameObject() {}
    explicit GameObject(std::string_view name);
    /// Makes a simple shape that is seen, and that others collide with.
    static GameObject* CreatePrimitive(PrimitiveType type);

    /// Finds the first active game object of that name, or by its path from the root. Returns null if there is none:
    /// inactive ones are found by Transform::Find from their parent, or kept in a field.
    static GameObject* Find(std::string_view path);
    static GameObject* FindWithTag(std::string_view tag);
    static Array<GameObject*>* FindGameObjectsWithTag(std::string_view tag);

    Transform* GetTransform();
    bool IsActiveSelf();
    bool IsActiveInHierarchy();
    void SetActive(bool active);
    std::string GetTag();
    void SetTag(std::string_view tag);
    bool CompareTag(std::string_view tag);
    int32_t GetLayer();
    void SetLayer(int32_t layer);

    // These call a declared method of all scripts on the game object, on its descendants too, or on its ancestors.
    void SendMessage(std::string_view method, System::Object* value = nullptr);
    void BroadcastMessage(std::string_view method, System::Object* value = nullptr);
    void SendMessageUpwards(std::string_view method, System::Object* value = nullptr);

    Component* GetComponent(Type* type);
    Component* AddComponent(Type* type);

    /// Returns null if there is none.
    template <class T>
    T* GetComponent()
    {
        return static_cast<T*>(GetComponent(Type::Of<T>()));
    }

    template <class T>
    T* AddComponent()
    {
        return static_cast<T*>(AddComponent(Type::Of<T>()));
    }

    /// Returns the first component on this object or below it.
    template <class T>
    T* GetComponentInChildren(bool includeInactive = false)
    {
        return static_cast<T*>(GetComponentInChildren(Type::Of<T>(), includeInactive));
    }
    /// Returns the first component on this object or above it.
    template <class T>
    T* GetComponentInParent(bool includeInactive = false)
    {
        return static_cast<T*>(GetComponentInParent(Type::Of<T>(), includeInactive));
    }

    /// Fills the list with all components of the type. They may also be those of children or parents.
    enum Reach
    {
        kHere,
        kWithChildren,
        kWithParents,
    };
    template <class T>
    void GetComponents(List<T*>* results, Reach reach = kHere, bool includeInactive = false)
    {
        GetComponents(Type::Of<T>(), results, reach, includeInactive);
    }

private:
    void GetComponents(Type* type, System::Object* results, Reach reach, bool includeInactive);
    Component* GetComponentInChildren(Type* type, bool includeInactive);
    Component* GetComponentInParent(Type* type, bool includeInactive);
};

struct Transform : Component
{
    Vector3 GetPosition();
    void SetPosition(const Vector3& position);
    Vector3 GetLocalPosition();
    void SetLocalPosition(const Vector3& position);
    Quaternion GetRotation();
    void SetRotation(const Quaternion& rotation);
    Quaternion GetLocalRotation();
    void SetLocalRotation(const Quaternion& rotation);
    Vector3 GetLocalScale();
    void SetLocalScale(const Vector3& scale);
    /// Returns the scale in the world, as well as three numbers can tell it.
    Vector3 GetLossyScale() { return CallEngine<"QuarnEngine.Transform::get_lossyScale_Injected", Vector3>(this); }

    // These are its own axes, as seen in the world.
    Vector3 GetRight() { return GetRotation() * Vector3{1, 0, 0}; }
    Vector3 GetUp() { return GetRotation() * Vector3{0, 1, 0}; }
    Vector3 GetForward() { return GetRotation() * Vector3{0, 0, 1}; }
    /// Turns the transform further about its own axes.
    void Rotate(const Vector3& degrees) { SetLocalRotation(GetLocalRotation() * Quaternion::Euler(degrees)); }
    /// Turns the transform about an axis that goes through the point, in the space of the world.
    void RotateAround(const Vector3& point, const Vector3& axis, float degrees)
    {
        const Quaternion turn = Quaternion::AngleAxis(degrees, axis);
        SetPosition(point + turn * (GetPosition() - point));
        SetRotation(turn * GetRotation());
    }

    Transform* GetParent();
    /// The game object goes into its parent's scene, and stays there when it leaves the parent.
    void SetParent(Transform* parent, bool keepWorldPosition = true);
    Transform* GetRoot();
    int32_t GetChildCount();
    Transform* GetChild(int32_t index);
    int32_t GetSiblingIndex();
    void SetSiblingIndex(int32_t index);
    /// Finds a child by its name, or a descendant by its path, such as "Hips/Spine".
    Transform* Find(std::string_view path);

    Vector3 TransformPoint(const Vector3& point);        ///< leads from here into the world
    Vector3 InverseTransformPoint(const Vector3& point); ///< leads from the world to here
    // These do the same with directions, which keep their length.
    Vector3 TransformDirection(const Vector3& direction)
    {
        return CallEngine<"QuarnEngine.Transform::TransformDirection_Injected", Vector3>(this, direction);
    }
    Vector3 InverseTransformDirection(const Vector3& direction)
    {
        return CallEngine<"QuarnEngine.Transform::InverseTransformDirection_Injected", Vector3>(this, direction);
    }
    void LookAt(const Vector3& point, const Vector3& up = {0, 1, 0});
};

/// Places a game object as a rectangle in the rectangle of its parent. It spans its anchors, which are points of the
/// parent in parts of its size, and `sizeDelta` more.
struct RectTransform : Transform
{
    Rect GetRect(); ///< in its own space, where its pivot is at (0, 0)
    void SetAnchors(const Vector2& min, const Vector2& max);
    Vector2 GetAnchoredPosition(); ///< where the pivot lies, seen from the anchors
    void SetAnchoredPosition(const Vector2& position);
    Vector2 GetSizeDelta();
    void SetSizeDelta(const Vector2& sizeDelta);
    void SetPivot(const Vector2& pivot); ///< in parts of the rectangle's size
};

template <class T>
T* Component::GetComponent()
{
    return GetGameObject()->GetComponent<T>();
}
template <class T>
T* Component::GetComponentInChildren(bool includeInactive)
{
    return GetGameObject()->GetComponentInChildren<T>(includeInactive);
}
template <class T>
T* Component::GetComponentInParent(bool includeInactive)
{
    return GetGameObject()->GetComponentInParent<T>(includeInactive);
}

/// The base of everything that a coroutine can wait for with `co_yield`. `co_yield nullptr` waits for the next frame.
struct YieldInstruction : System::Object
{
};

struct WaitForSeconds : YieldInstruction
{
    WaitForSeconds() {}
    explicit WaitForSeconds(float time) : seconds(time) {}

    float seconds = 0; // the player reads it behind the header
};

struct WaitForFixedUpdate : YieldInstruction
{
};

/// Waits until the frame has been drawn.
struct WaitForEndOfFrame : YieldInstruction
{
};

/// Something that the player is doing over several frames.
struct AsyncOperation : YieldInstruction
{
    AsyncOperation() {}
    ~AsyncOperation() noexcept(false);

    bool IsDone();
    float GetProgress(); ///< from 0 to 1. Of a scene it counts the objects, however large they are.
    /// Sets whether a loaded scene may appear. As long as it may not, its progress stays at 0.9, and it is not done.
    void SetAllowSceneActivation(bool allow);

private:
    void* m_Ptr; // belongs to the player; no constructor may touch it
};

/// A running coroutine. Yield it to wait for its end.
struct Coroutine final : YieldInstruction
{
    ~Coroutine() noexcept(false);

    void* record; // belongs to the player
};

/// The parent of scripts on game objects. The player calls public methods by their names: Awake, OnEnable, Start,
/// Update, FixedUpdate, LateUpdate, OnDisable, OnDestroy and many more. Messages.h has all, which need no declaration.
struct MonoBehaviour : Behaviour
{
    MonoBehaviour() {}

    template <class T, class Parent>
    static void DeclareMessages(Scripting::Class<T, Parent>& declaration);

    /// Starts a coroutine, and runs it up to the first `co_yield` at once. If you only call the routine's function,
    /// nothing of it runs.
    Coroutine* StartCoroutine(IEnumerator* routine);
    void StopCoroutine(Coroutine* routine);
    void StopAllCoroutines();

    /// Calls a declared method after some seconds. If `interval` isn't 0, it does so again and again.
    void Invoke(std::string_view method, float delay, float interval = 0);
    void CancelInvoke(std::string_view method);
    void CancelInvoke(); ///< cancels the calls of all methods
    bool IsInvoking(std::string_view method);
};

/// The parent of scripts that are assets of their own. The player calls Awake, OnEnable, OnDisable and OnDestroy.
struct ScriptableObject : Object
{
    using MadeByPlayer = void; ///< CreateInstance makes them

    ScriptableObject() {}

    template <class T, class Parent>
    static void DeclareMessages(Scripting::Class<T, Parent>& declaration)
    {
        MonoBehaviour::DeclareMessages(declaration);
    }

    template <class T>
    static T* CreateInstance()
    {
        return static_cast<T*>(CreateInstance(Type::Of<T>()));
    }

private:
    static ScriptableObject* CreateInstance(Type* type);
};

/// An asset that holds a text.
struct TextAsset : Object
{
    TextAsset() {}

    std::string GetText();
};

/// Tells how a curve goes on before its first and after its last key.
enum class WrapMode : int32_t
{
    kLoop = 2,
    kPingPong = 4,
    kClampForever = 8,
};

/// A curve over time, which the player keeps. Its keys are sorted by time.
struct AnimationCurve : System::Object
{
    AnimationCurve() : AnimationCurve({}) {}
    AnimationCurve(std::initializer_list<Keyframe> keys);
    ~AnimationCurve() noexcept(false);

    float Evaluate(float time);

    Array<Keyframe>* GetKeys();
    void SetKeys(Array<Keyframe>* keys);
    /// Adds a key, and makes the curve smooth there. Returns the key's index, or -1 if there is one at that time.
    int32_t AddKey(float time, float value);
    int32_t AddKey(const Keyframe& key); ///< the key keeps its own tangents
    void RemoveKey(int32_t index);
    void SetWrapModes(WrapMode before, WrapMode after);

private:
    void* m_Curve;
};

/// Colours along a line from 0 to 1, with up to eight keys for the colour and eight for alpha.
struct Gradient : System::Object
{
    Gradient();
    ~Gradient() noexcept(false);

    Color Evaluate(float time);

    void SetKeys(std::initializer_list<GradientColorKey> colors, std::initializer_list<GradientAlphaKey> alphas);
    Array<GradientColorKey>* GetColorKeys();
    Array<GradientAlphaKey>* GetAlphaKeys();

private:
    void* m_Gradient;
};

/// Distances from the four edges of a rectangle.
struct RectOffset : System::Object
{
    RectOffset();
    RectOffset(int32_t left, int32_t right, int32_t top, int32_t bottom);
    ~RectOffset() noexcept(false);

    Rect Add(const Rect& rect);    ///< the rectangle with its edges moved outwards
    Rect Remove(const Rect& rect); ///< the rectangle with its edges moved inwards

private:
    void* m_Offset;
};

/// Random numbers. They are the same in each run that begins with the same InitState.
struct Random
{
    static void InitState(int32_t seed);

    static float GetValue(); ///< 0 to 1
    static float Range(float min, float max);
    static int32_t Range(int32_t min, int32_t max); ///< max is not among them
    static Vector2 InsideUnitCircle() { return CallEngine<"QuarnEngine.Random::GetRandomUnitCircle", Vector2>(); }
    static Vector3 InsideUnitSphere();
    static Vector3 OnUnitSphere();
    static Quaternion Rotation();
};

struct Mathf
{
    /// Smooth hills and valleys from about 0 to 1, as wide as 1.
    static float PerlinNoise(float x, float y);
};

struct Debug
{
    static void Log(std::string_view message, Object* context = nullptr);
    static void LogWarning(std::string_view message, Object* context = nullptr);
    static void LogError(std::string_view message, Object* context = nullptr);
    static void LogException(System::Exception* exception, Object* context = nullptr);
};

/// The times of the game, in seconds. Inside FixedUpdate, time and delta are those of the fixed step.
struct Time
{
    static float GetTime();
    static float GetDeltaTime();
    static float GetUnscaledDeltaTime();
    static float GetTimeSinceLevelLoad();
    static float GetRealtimeSinceStartup();
    static float GetFixedDeltaTime();
    static void SetFixedDeltaTime(float seconds);
    static float GetTimeScale();
    static void SetTimeScale(float scale); ///< 0 stops the game's clock
    static int32_t GetFrameCount();
    /// Sets how long every frame lasts for the game, however long it takes: for films of it, and for tests. 0 ends
    /// this.
    static void SetCaptureDeltaTime(float seconds) { CallEngine<"QuarnEngine.Time::set_captureDeltaTime">(seconds); }
};

enum class LogType : int32_t
{
    kError,
    kAssert,
    kWarning,
    kLog,
    kException,
};

struct Application
{
    static void Quit(int32_t exitCode = 0);

    static void CancelQuit();

    static std::string GetProductName();
    static std::string GetCompanyName();
    static std::string GetVersion();
    static std::string GetStreamingAssetsPath(); ///< files that come with the game as they are
    static std::string GetPersistentDataPath();  ///< where the game may keep files of its own
    static std::string GetEngineVersion();
    static bool IsBatchMode(); ///< without a screen
    static bool IsFocused() { return CallEngine<"QuarnEngine.Application::get_isFocused", bool>(); }
    /// When this is off, the game stands still while another application has the focus.
    static void SetRunsInBackground(bool runs) { CallEngine<"QuarnEngine.Application::set_runInBackground">(runs); }
    /// Sets the number of frames in a second. With -1, there are as many as there can be. It counts while
    /// QualitySettings::SetVSyncCount is 0.
    static void SetTargetFrameRate(int32_t rate) { CallEngine<"QuarnEngine.Application::set_targetFrameRate">(rate); }
    /// Opens an address in the player's browser.
    static void OpenURL(std::string_view url) { CallEngine<"QuarnEngine.Application::OpenURL">(url); }
    /// Returns the value behind an option of the command line, which is given without its "-". It is empty if there is
    /// none.
    static std::string GetCommandLineValue(std::string_view option);

    /// Sets a function that is told of everything that is logged from now on. Null ends it.
    static void SetLogListener(void (*listener)(const std::string& message, LogType type));

    /// Sets a function that is asked before the player quits. If it returns false, the player stays. Null, as at first,
    /// agrees.
    static void SetQuitCheck(bool (*mayQuit)());

    /// Sets a function that is called when the machine runs out of memory: let go of what can be loaded again. Null
    /// ends it.
    static void SetLowMemoryListener(void (*listener)());

    /// Sets a function that is called when all scripts have had their LateUpdate, and nothing is drawn yet. This is the
    /// last time to put hands and heads where they are now. Null ends it.
    static void SetBeforeRenderListener(void (*listener)());
};

enum class FullScreenMode : int32_t
{
    kExclusiveFullScreen,
    kFullScreenWindow,
    kMaximizedWindow,
    kWindowed,
};

/// A display. Sizes and positions are in pixels.
struct DisplayInfo
{
    uint64_t handle = 0;
    int32_t width = 0, height = 0;
    RefreshRate refreshRate;
    RectInt workArea; ///< what menus and docks leave free; from the upper left corner
    String* name = nullptr;
};

/// Keyboard, mouse and joysticks, as they were when the frame began. Keys are called by their names: "space", "left",
/// "a", "mouse 0". Axes and buttons are those of the project: "Horizontal", "Jump"; others are 0 and never pressed.
/// Ask in Update what went down or up: some frames have no FixedUpdate, which misses it, and others have several.
///
/// Letters are those that the player's keyboard has: a Greek one lacks "a". Where the place counts, as with W, A, S and
/// D, set "m_UsePhysicalKeys" in the project's InputManager: then keys are called as on an American keyboard.
struct Input
{
    static bool GetKey(std::string_view name); ///< held
    static bool GetKeyDown(std::string_view name);
    static bool GetKeyUp(std::string_view name);
    static bool GetAnyKey() { return CallEngine<"QuarnEngine.Input::get_anyKey", bool>(); }
    static bool GetAnyKeyDown();
    static float GetAxis(std::string_view name); ///< moves smoothly to what is pressed
    static float GetAxisRaw(std::string_view name);
    static bool GetButton(std::string_view name);
    static bool GetButtonDown(std::string_view name);
    static bool GetButtonUp(std::string_view name);

    static Vector3 GetMousePosition(); ///< in pixels, from the lower left corner
    static Vector2 GetMouseScrollDelta();
    static bool GetMouseButton(int32_t button);
    static bool GetMouseButtonDown(int32_t button);
    static bool GetMouseButtonUp(int32_t button);
    static std::string GetInputString(); ///< the text typed in the frame

    /// Returns the names of the game pads, in the order of their numbers: the first is joystick 1.
    static Array<String*>* GetJoystickNames()
    {
        return CallEngine<"QuarnEngine.Input::GetJoystickNames", Array<String*>*>();
    }
};

enum class CursorLockMode : int32_t
{
    kNone,
    kLocked, ///< hidden in the middle of the window; Input::GetAxis("Mouse X") still tells how the mouse moves
};

struct Cursor
{
    static CursorLockMode GetLockMode() { return CallEngine<"QuarnEngine.Cursor::get_lockState", CursorLockMode>(); }
    static void SetLockMode(CursorLockMode mode) { CallEngine<"QuarnEngine.Cursor::set_lockState">(mode); }
    static bool IsVisible() { return CallEngine<"QuarnEngine.Cursor::get_visible", bool>(); }
    static void SetVisible(bool isVisible) { CallEngine<"QuarnEngine.Cursor::set_visible">(isVisible); }
};

/// The game's window and its display.
struct Screen
{
    static int32_t GetWidth(); ///< in pixels, as all sizes
    static int32_t GetHeight();
    static FullScreenMode GetFullScreenMode();
    /// Changes the window from the next frame on.
    static void SetResolution(int32_t width, int32_t height, FullScreenMode mode);
    static Array<Resolution>* GetResolutions(); ///< that the display can show

    static void GetDisplayLayout(List<DisplayInfo>* displays);
    /// Moves the window. The position of its upper left corner counts from the display's.
    static AsyncOperation* MoveMainWindowTo(const DisplayInfo& display, Vector2Int position);
};

/// The machine on which the game runs.
struct SystemInfo
{
    static std::string GetOperatingSystem();
    static std::string GetDeviceModel();
    static std::string GetProcessorType();
    static int32_t GetProcessorCount();
    static int32_t GetSystemMemorySize(); ///< in MB, as the next one
    static int32_t GetGraphicsMemorySize();
    static std::string GetGraphicsDeviceName();
};

/// A scene by its number, which may have been unloaded since.
struct Scene
{
    int32_t handle = 0; ///< 0 is none

    bool operator==(const Scene&) const = default;
    bool IsValid() const;
    bool IsLoaded() const;
    std::string GetName() const;
    Array<GameObject*>* GetRootGameObjects() const;
};

/// Bits: what a scene has of its own. Nothing in there touches anything outside, and time stands still until a script
/// steps it, which may be a hundred times in a frame:
///
///     Scene scene = SceneManager::CreateScene("Line of aim", kLocalPhysics3D);
///     SceneManager::MoveGameObjectToScene(copyOfTable, scene);
///     PhysicsScene::Get(scene).Simulate(Time::GetFixedDeltaTime()); // 2D: PhysicsScene2D
enum LocalPhysics : int32_t
{
    kNoLocalPhysics = 0,
    kLocalPhysics2D = 1,
    kLocalPhysics3D = 2,
};

struct SceneManager
{
    /// Loads a scene in the next frame. It takes the place of all others, or is added to them.
    static void LoadScene(std::string_view name, bool additive = false, int32_t localPhysics = kNoLocalPhysics);
    static AsyncOperation* LoadSceneAsync(std::string_view name, bool additive = false,
                                          int32_t localPhysics = kNoLocalPhysics);
    /// Returns null if the scene can't be unloaded: one scene must remain.
    static AsyncOperation* UnloadSceneAsync(Scene scene);

    static int32_t GetSceneCount();
    static Scene GetSceneAt(int32_t index);
    static Scene GetSceneByName(std::string_view name);
    static Scene GetActiveScene(); ///< new game objects go there
    static bool SetActiveScene(Scene scene);
    static Scene CreateScene(std::string_view name, int32_t localPhysics = kNoLocalPhysics);
    static void MoveGameObjectToScene(GameObject* root, Scene scene);

    /// Sets a function that is told of each scene that is loaded, after its scripts have awoken and before they start.
    /// Null ends it.
    static void SetLoadListener(void (*listener)(Scene scene));
};

/// Values that the game keeps between its runs.
struct PlayerPrefs
{
    static int32_t GetInt(std::string_view key, int32_t otherwise = 0);
    static void SetInt(std::string_view key, int32_t value);
    static float GetFloat(std::string_view key, float otherwise = 0);
    static void SetFloat(std::string_view key, float value);
    static std::string GetString(std::string_view key, std::string_view otherwise = "");
    static void SetString(std::string_view key, std::string_view value);
    static bool HasKey(std::string_view key);
    static void DeleteKey(std::string_view key);
    static void DeleteAll();
    static void Save(); ///< happens by itself when the game ends
};

/// How much the game asks of its machine. The project names the levels; which one was set last is kept between runs.
struct QualitySettings
{
    static Array<String*>* GetNames();
    static int32_t GetQualityLevel();
    static void SetQualityLevel(int32_t level, bool applyExpensiveChanges = true);

    // These change the present level, until the game ends.
    /// Sets for how many refreshes the screen shows each frame. With 0, the game doesn't wait for the screen.
    static void SetVSyncCount(int32_t count) { CallEngine<"QuarnEngine.QualitySettings::set_vSyncCount">(count); }
    /// Sets the number of samples for each pixel: 0, 2, 4 or 8.
    static void SetAntiAliasing(int32_t samples)
    {
        CallEngine<"QuarnEngine.QualitySettings::set_antiAliasing">(samples);
    }
    static void SetShadowDistance(float distance)
    {
        CallEngine<"QuarnEngine.QualitySettings::set_shadowDistance">(distance);
    }
};

/// The assets that the game's project keeps in its resource folders, by their paths without extension. Capital letters
/// count, except in the folders of LoadAll.
struct Resources
{
    /// Returns null if there is no such asset of the type.
    template <class T>
    static T* Load(std::string_view path)
    {
        return static_cast<T*>(Load(path, Type::Of<T>()));
    }
    /// Loads all assets of a type from a folder and the folders in it.
    template <class T>
    static Array<T*>* LoadAll(std::string_view folder)
    {
        Array<Object*>* found = LoadAll(folder, Type::Of<T>());
        Array<T*>* assets = Array<T*>::New(found->Length());
        for (uintptr_t i = 0; i < found->Length(); ++i)
            (*assets)[i] = static_cast<T*>((*found)[i]);
        return assets;
    }
    /// Loads an asset in the background. Once this is done, Load returns at once.
    static AsyncOperation* LoadAsync(std::string_view path);

    /// Destroys the assets that nothing refers to.
    static AsyncOperation* UnloadUnusedAssets();

private:
    static Object* Load(std::string_view path, Type* type);
    static Array<Object*>* LoadAll(std::string_view folder, Type* type);
};

struct QuarnException : System::Exception
{
    using Exception::Exception;
};

// ---- Attributes, for Class::With

/// Makes the player store a field that isn't public.
struct SerializeField : System::Attribute
{
};

/// Stores a field's object with its own class and identity, not as part of its owner.
struct SerializeReference : System::Attribute
{
};

/// Names components that are added with a script: `.With<RequireComponent>(&TypeOf<Rigidbody>)`.
struct RequireComponent : System::Attribute
{
    using ForClasses = void;

    explicit RequireComponent(TypeGetter first, TypeGetter second = nullptr, TypeGetter third = nullptr);

    Type *type0, *type1, *type2;
};

struct DisallowMultipleComponent : System::Attribute
{
    using ForClasses = void;
};

/// Sets when a script is called. Those with a lower order come earlier. The usual order is 0.
struct DefaultExecutionOrder : System::Attribute
{
    using ForClasses = void;

    explicit DefaultExecutionOrder(int32_t value) : order(value) {}

    int32_t order;
};

/// Implement it to hear of reading and writing the object's fields: `.Implements<ISerializationCallbackReceiver>()`
/// and methods "OnBeforeSerialize" and "OnAfterDeserialize".
struct ISerializationCallbackReceiver
{
};

} // namespace QuarnEngine

#include "ScriptClasses/Messages.h"
