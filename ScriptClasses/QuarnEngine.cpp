#include "ScriptClasses/QuarnEngine.h"

#include <algorithm>

namespace QuarnEngine
{

// --- Objects ---

std::string Object::GetName()
{
    static InternalCall<String*(Object*)> s_Call("QuarnEngine.Object::GetName");
    return s_Call(this)->Utf8();
}

void Object::SetName(std::string_view name)
{
    static InternalCall<void(Object*, String*)> s_Call("QuarnEngine.Object::SetName");
    s_Call(this, String::New(name));
}

int32_t Object::GetInstanceID()
{
    static InternalCall<int32_t()> s_GetOffset("QuarnEngine.Object::GetOffsetOfInstanceIDInCPlusPlusObject");
    return m_CachedPtr ? *reinterpret_cast<int32_t*>(static_cast<char*>(m_CachedPtr) + s_GetOffset()) : 0;
}

String* Object::ToString()
{
    static InternalCall<String*(Object*)> s_Call("QuarnEngine.Object::ToString");
    return s_Call(this);
}

void Object::Destroy(Object* object, float delay)
{
    static InternalCall<void(Object*, float)> s_Call("QuarnEngine.Object::Destroy");
    s_Call(object, delay);
}

void Object::DestroyImmediate(Object* object)
{
    static InternalCall<void(Object*, bool allowDestroyingAssets)> s_Call("QuarnEngine.Object::DestroyImmediate");
    s_Call(object, false);
}

TrenoxArray* Object::FindObjectsOfType(Type* type, bool includeInactive)
{
    static InternalCall<TrenoxArray*(Type*, bool)> s_Call("QuarnEngine.Object::FindObjectsOfType");
    return s_Call(type, includeInactive);
}

void Object::DontDestroyOnLoad(Object* object)
{
    static InternalCall<void(Object*)> s_Call("QuarnEngine.Object::DontDestroyOnLoad");
    s_Call(object);
}

Object* Object::Clone(Object* original)
{
    static InternalCall<Object*(Object*)> s_Call("QuarnEngine.Object::Internal_CloneSingle");
    return s_Call(original);
}

Object* Object::Clone(Object* original, const Vector3& position, const Quaternion& rotation)
{
    static InternalCall<Object*(Object*, const Vector3*, const Quaternion*)> s_Call(
        "QuarnEngine.Object::Internal_InstantiateSingle_Injected");
    return s_Call(original, &position, &rotation);
}

Object* Object::Clone(Object* original, Transform* parent)
{
    static InternalCall<Object*(Object*, Transform*, bool inWorldSpace)> s_Call(
        "QuarnEngine.Object::Internal_CloneSingleWithParent");
    return parent ? s_Call(original, parent, false) : Clone(original);
}

GameObject* Component::GetGameObject()
{
    static InternalCall<GameObject*(Component*)> s_Call("QuarnEngine.Component::get_gameObject");
    return s_Call(this);
}

Transform* Component::GetTransform()
{
    static InternalCall<Transform*(Component*)> s_Call("QuarnEngine.Component::get_transform");
    return s_Call(this);
}

void Component::SendMessage(std::string_view method, System::Object* value)
{
    static InternalCall<void(Component*, String*, System::Object*, int32_t options)> s_Call(
        "QuarnEngine.Component::SendMessage");
    s_Call(this, String::New(method), value, 0);
}

bool Behaviour::IsEnabled()
{
    static InternalCall<bool(Behaviour*)> s_Call("QuarnEngine.Behaviour::get_enabled");
    return s_Call(this);
}

void Behaviour::SetEnabled(bool enabled)
{
    static InternalCall<void(Behaviour*, bool)> s_Call("QuarnEngine.Behaviour::set_enabled");
    s_Call(this, enabled);
}

GameObject::GameObject(std::string_view name)
{
    static InternalCall<void(GameObject*, String*)> s_Call("QuarnEngine.GameObject::Internal_CreateGameObject");
    s_Call(this, String::New(name));
}

GameObject* GameObject::CreatePrimitive(PrimitiveType type)
{
    static InternalCall<GameObject*(PrimitiveType)> s_Call("QuarnEngine.GameObject::CreatePrimitive");
    return s_Call(type);
}

GameObject* GameObject::Find(std::string_view path)
{
    static InternalCall<GameObject*(String*)> s_Call("QuarnEngine.GameObject::Find");
    return s_Call(String::New(path));
}

GameObject* GameObject::FindWithTag(std::string_view tag)
{
    static InternalCall<GameObject*(String*)> s_Call("QuarnEngine.GameObject::FindGameObjectWithTag");
    return s_Call(String::New(tag));
}

Array<GameObject*>* GameObject::FindGameObjectsWithTag(std::string_view tag)
{
    static InternalCall<Array<GameObject*>*(String*)> s_Call("QuarnEngine.GameObject::FindGameObjectsWithTag");
    return s_Call(String::New(tag));
}

Transform* GameObject::GetTransform()
{
    static InternalCall<Transform*(GameObject*)> s_Call("QuarnEngine.GameObject::get_transform");
    return s_Call(this);
}

bool GameObject::IsActiveSelf()
{
    static InternalCall<bool(GameObject*)> s_Call("QuarnEngine.GameObject::get_activeSelf");
    return s_Call(this);
}

bool GameObject::IsActiveInHierarchy()
{
    static InternalCall<bool(GameObject*)> s_Call("QuarnEngine.GameObject::get_activeInHierarchy");
    return s_Call(this);
}

void GameObject::SetActive(bool active)
{
    static InternalCall<void(GameObject*, bool)> s_Call("QuarnEngine.GameObject::SetActive");
    s_Call(this, active);
}

std::string GameObject::GetTag()
{
    static InternalCall<String*(GameObject*)> s_Call("QuarnEngine.GameObject::get_tag");
    return s_Call(this)->Utf8();
}

void GameObject::SetTag(std::string_view tag)
{
    static InternalCall<void(GameObject*, String*)> s_Call("QuarnEngine.GameObject::set_tag");
    s_Call(this, String::New(tag));
}

bool GameObject::CompareTag(std::string_view tag)
{
    static InternalCall<bool(GameObject*, String*)> s_Call("QuarnEngine.GameObject::CompareTag");
    return s_Call(this, String::New(tag));
}

int32_t GameObject::GetLayer()
{
    static InternalCall<int32_t(GameObject*)> s_Call("QuarnEngine.GameObject::get_layer");
    return s_Call(this);
}

void GameObject::SetLayer(int32_t layer)
{
    static InternalCall<void(GameObject*, int32_t)> s_Call("QuarnEngine.GameObject::set_layer");
    s_Call(this, layer);
}

void GameObject::SendMessage(std::string_view method, System::Object* value)
{
    static InternalCall<void(GameObject*, String*, System::Object*, int32_t options)> s_Call(
        "QuarnEngine.GameObject::SendMessage");
    s_Call(this, String::New(method), value, 0);
}

void GameObject::BroadcastMessage(std::string_view method, System::Object* value)
{
    static InternalCall<void(GameObject*, String*, System::Object*, int32_t options)> s_Call(
        "QuarnEngine.GameObject::BroadcastMessage");
    s_Call(this, String::New(method), value, 0);
}

void GameObject::SendMessageUpwards(std::string_view method, System::Object* value)
{
    static InternalCall<void(GameObject*, String*, System::Object*, int32_t options)> s_Call(
        "QuarnEngine.GameObject::SendMessageUpwards");
    s_Call(this, String::New(method), value, 0);
}

Component* GameObject::GetComponentInChildren(Type* type, bool includeInactive)
{
    static InternalCall<Component*(GameObject*, Type*, bool)> s_Call("QuarnEngine.GameObject::GetComponentInChildren");
    return s_Call(this, type, includeInactive);
}

Component* GameObject::GetComponentInParent(Type* type, bool includeInactive)
{
    static InternalCall<Component*(GameObject*, Type*, bool)> s_Call("QuarnEngine.GameObject::GetComponentInParent");
    return s_Call(this, type, includeInactive);
}

void GameObject::GetComponents(Type* type, System::Object* results, Reach reach, bool includeInactive)
{
    static InternalCall<System::Object*(GameObject*, Type*, bool arrayOfType, bool recursive, bool, bool upward,
                                        System::Object*)>
        s_Call("QuarnEngine.GameObject::GetComponentsInternal");
    s_Call(this, type, true, reach != kHere, includeInactive, reach == kWithParents, results);
}

Component* GameObject::GetComponent(Type* type)
{
    static InternalCall<Component*(GameObject*, Type*)> s_Call("QuarnEngine.GameObject::GetComponent");
    return s_Call(this, type);
}

Component* GameObject::AddComponent(Type* type)
{
    static InternalCall<Component*(GameObject*, Type*)> s_Call("QuarnEngine.GameObject::Internal_AddComponentWithType");
    return s_Call(this, type);
}

Vector3 Transform::GetPosition()
{
    static InternalCall<void(Transform*, Vector3*)> s_Call("QuarnEngine.Transform::get_position_Injected");
    Vector3 position;
    s_Call(this, &position);
    return position;
}

void Transform::SetPosition(const Vector3& position)
{
    static InternalCall<void(Transform*, const Vector3*)> s_Call("QuarnEngine.Transform::set_position_Injected");
    s_Call(this, &position);
}

Vector3 Transform::GetLocalPosition()
{
    static InternalCall<void(Transform*, Vector3*)> s_Call("QuarnEngine.Transform::get_localPosition_Injected");
    Vector3 position;
    s_Call(this, &position);
    return position;
}

void Transform::SetLocalPosition(const Vector3& position)
{
    static InternalCall<void(Transform*, const Vector3*)> s_Call("QuarnEngine.Transform::set_localPosition_Injected");
    s_Call(this, &position);
}

Quaternion Transform::GetRotation()
{
    static InternalCall<void(Transform*, Quaternion*)> s_Call("QuarnEngine.Transform::get_rotation_Injected");
    Quaternion rotation;
    s_Call(this, &rotation);
    return rotation;
}

void Transform::SetRotation(const Quaternion& rotation)
{
    static InternalCall<void(Transform*, const Quaternion*)> s_Call("QuarnEngine.Transform::set_rotation_Injected");
    s_Call(this, &rotation);
}

Quaternion Transform::GetLocalRotation()
{
    static InternalCall<void(Transform*, Quaternion*)> s_Call("QuarnEngine.Transform::get_localRotation_Injected");
    Quaternion result;
    s_Call(this, &result);
    return result;
}

void Transform::SetLocalRotation(const Quaternion& rotation)
{
    static InternalCall<void(Transform*, const Quaternion*)> s_Call(
        "QuarnEngine.Transform::set_localRotation_Injected");
    s_Call(this, &rotation);
}

Vector3 Transform::GetLocalScale()
{
    static InternalCall<void(Transform*, Vector3*)> s_Call("QuarnEngine.Transform::get_localScale_Injected");
    Vector3 scale;
    s_Call(this, &scale);
    return scale;
}

void Transform::SetLocalScale(const Vector3& scale)
{
    static InternalCall<void(Transform*, const Vector3*)> s_Call("QuarnEngine.Transform::set_localScale_Injected");
    s_Call(this, &scale);
}

Transform* Transform::GetParent()
{
    static InternalCall<Transform*(Transform*)> s_Call("QuarnEngine.Transform::GetParent");
    return s_Call(this);
}

void Transform::SetParent(Transform* parent, bool keepWorldPosition)
{
    static InternalCall<bool(Transform*, Transform*, bool)> s_Call("QuarnEngine.Transform::SetParent");
    s_Call(this, parent, keepWorldPosition);
}

Transform* Transform::GetRoot()
{
    static InternalCall<Transform*(Transform*)> s_Call("QuarnEngine.Transform::GetRoot");
    return s_Call(this);
}

int32_t Transform::GetChildCount()
{
    static InternalCall<int32_t(Transform*)> s_Call("QuarnEngine.Transform::get_childCount");
    return s_Call(this);
}

Transform* Transform::GetChild(int32_t index)
{
    static InternalCall<Transform*(Transform*, int32_t)> s_Call("QuarnEngine.Transform::GetChild");
    return s_Call(this, index);
}

int32_t Transform::GetSiblingIndex()
{
    static InternalCall<int32_t(Transform*)> s_Call("QuarnEngine.Transform::GetSiblingIndex");
    return s_Call(this);
}

void Transform::SetSiblingIndex(int32_t index)
{
    static InternalCall<void(Transform*, int32_t)> s_Call("QuarnEngine.Transform::SetSiblingIndex");
    s_Call(this, index);
}

Transform* Transform::Find(std::string_view path)
{
    static InternalCall<Transform*(Transform*, String*, bool activeOnly)> s_Call(
        "QuarnEngine.Transform::FindRelativeTransformWithPath");
    return s_Call(this, String::New(path), false);
}

Vector3 Transform::TransformPoint(const Vector3& point)
{
    static InternalCall<void(Transform*, const Vector3*, Vector3*)> s_Call(
        "QuarnEngine.Transform::TransformPoint_Injected");
    Vector3 result;
    s_Call(this, &point, &result);
    return result;
}

Vector3 Transform::InverseTransformPoint(const Vector3& point)
{
    static InternalCall<void(Transform*, const Vector3*, Vector3*)> s_Call(
        "QuarnEngine.Transform::InverseTransformPoint_Injected");
    Vector3 result;
    s_Call(this, &point, &result);
    return result;
}

void Transform::LookAt(const Vector3& point, const Vector3& up)
{
    static InternalCall<void(Transform*, const Vector3*, const Vector3*)> s_Call(
        "QuarnEngine.Transform::Internal_LookAt_Injected");
    s_Call(this, &point, &up);
}

Rect RectTransform::GetRect()
{
    static InternalCall<void(RectTransform*, Rect*)> s_Call("QuarnEngine.RectTransform::get_rect_Injected");
    Rect rect;
    s_Call(this, &rect);
    return rect;
}

void RectTransform::SetAnchors(const Vector2& min, const Vector2& max)
{
    static InternalCall<void(RectTransform*, const Vector2*)> s_SetMin(
        "QuarnEngine.RectTransform::set_anchorMin_Injected");
    static InternalCall<void(RectTransform*, const Vector2*)> s_SetMax(
        "QuarnEngine.RectTransform::set_anchorMax_Injected");
    s_SetMin(this, &min);
    s_SetMax(this, &max);
}

Vector2 RectTransform::GetAnchoredPosition()
{
    static InternalCall<void(RectTransform*, Vector2*)> s_Call(
        "QuarnEngine.RectTransform::get_anchoredPosition_Injected");
    Vector2 position;
    s_Call(this, &position);
    return position;
}

void RectTransform::SetAnchoredPosition(const Vector2& position)
{
    static InternalCall<void(RectTransform*, const Vector2*)> s_Call(
        "QuarnEngine.RectTransform::set_anchoredPosition_Injected");
    s_Call(this, &position);
}

Vector2 RectTransform::GetSizeDelta()
{
    static InternalCall<void(RectTransform*, Vector2*)> s_Call("QuarnEngine.RectTransform::get_sizeDelta_Injected");
    Vector2 sizeDelta;
    s_Call(this, &sizeDelta);
    return sizeDelta;
}

void RectTransform::SetSizeDelta(const Vector2& sizeDelta)
{
    static InternalCall<void(RectTransform*, const Vector2*)> s_Call(
        "QuarnEngine.RectTransform::set_sizeDelta_Injected");
    s_Call(this, &sizeDelta);
}

void RectTransform::SetPivot(const Vector2& pivot)
{
    static InternalCall<void(RectTransform*, const Vector2*)> s_Call("QuarnEngine.RectTransform::set_pivot_Injected");
    s_Call(this, &pivot);
}

// --- What takes several frames ---

AsyncOperation::~AsyncOperation() noexcept(false)
{
    static InternalCall<void(void*)> s_Call("QuarnEngine.AsyncOperation::InternalDestroy");
    if (m_Ptr)
        s_Call(m_Ptr);
}

bool AsyncOperation::IsDone()
{
    static InternalCall<bool(AsyncOperation*)> s_Call("QuarnEngine.AsyncOperation::get_isDone");
    return s_Call(this);
}

float AsyncOperation::GetProgress()
{
    static InternalCall<float(AsyncOperation*)> s_Call("QuarnEngine.AsyncOperation::get_progress");
    return s_Call(this);
}

void AsyncOperation::SetAllowSceneActivation(bool allow)
{
    static InternalCall<void(AsyncOperation*, bool)> s_Call("QuarnEngine.AsyncOperation::set_allowSceneActivation");
    s_Call(this, allow);
}

Coroutine::~Coroutine() noexcept(false)
{
    static InternalCall<void(void*)> s_Call("QuarnEngine.Coroutine::ReleaseCoroutine");
    if (record)
        s_Call(record);
}

// --- Scripts and texts ---

Coroutine* MonoBehaviour::StartCoroutine(IEnumerator* routine)
{
    static InternalCall<Coroutine*(MonoBehaviour*, IEnumerator*)> s_Call(
        "QuarnEngine.MonoBehaviour::StartCoroutineManaged2");
    return s_Call(this, routine);
}

void MonoBehaviour::StopCoroutine(Coroutine* routine)
{
    static InternalCall<void(MonoBehaviour*, Coroutine*)> s_Call("QuarnEngine.MonoBehaviour::StopCoroutineManaged");
    s_Call(this, routine);
}

void MonoBehaviour::StopAllCoroutines()
{
    static InternalCall<void(MonoBehaviour*)> s_Call("QuarnEngine.MonoBehaviour::StopAllCoroutines");
    s_Call(this);
}

void MonoBehaviour::Invoke(std::string_view method, float delay, float interval)
{
    if (!FindMethod(GetClass(), method, 0))
        Debug::LogError(std::string(GetClass()->name) + " declares no method \"" + std::string(method) +
                            "\" without parameters: Invoke will call nothing.",
                        this);
    static InternalCall<void(MonoBehaviour*, String*, float, float)> s_Call("QuarnEngine.MonoBehaviour::InvokeDelayed");
    s_Call(this, String::New(method), delay, interval);
}

void MonoBehaviour::CancelInvoke(std::string_view method)
{
    static InternalCall<void(MonoBehaviour*, String*)> s_Call("QuarnEngine.MonoBehaviour::CancelInvoke");
    s_Call(this, String::New(method));
}

void MonoBehaviour::CancelInvoke()
{
    static InternalCall<void(MonoBehaviour*)> s_Call("QuarnEngine.MonoBehaviour::Internal_CancelInvokeAll");
    s_Call(this);
}

bool MonoBehaviour::IsInvoking(std::string_view method)
{
    static InternalCall<bool(MonoBehaviour*, String*)> s_Call("QuarnEngine.MonoBehaviour::IsInvoking");
    return s_Call(this, String::New(method));
}

ScriptableObject* ScriptableObject::CreateInstance(Type* type)
{
    static InternalCall<ScriptableObject*(Type*, bool)> s_Call(
        "QuarnEngine.ScriptableObject::CreateScriptableObjectInstanceFromType");
    return s_Call(type, true);
}

std::string TextAsset::GetText()
{
    static InternalCall<Array<uint8_t>*(TextAsset*)> s_Call("QuarnEngine.TextAsset::get_bytes");
    Array<uint8_t>* bytes = s_Call(this);
    return std::string(bytes->begin(), bytes->end());
}

// --- The game ---

namespace
{

void WriteLog(LogType type, std::string_view message, Object* context)
{
    static InternalCall<void(LogType, int32_t options, String*, Object*)> s_Log(
        "QuarnEngine.DebugLogHandler::Internal_Log");
    s_Log(type, 0, String::New(message), context);
}

} // namespace

void Debug::Log(std::string_view message, Object* context)
{
    WriteLog(LogType::kLog, message, context);
}

void Debug::LogWarning(std::string_view message, Object* context)
{
    WriteLog(LogType::kWarning, message, context);
}

void Debug::LogError(std::string_view message, Object* context)
{
    WriteLog(LogType::kError, message, context);
}

void Debug::LogException(System::Exception* exception, Object* context)
{
    static InternalCall<void(System::Exception*, Object*)> s_Call("QuarnEngine.DebugLogHandler::Internal_LogException");
    s_Call(exception, context);
}

float Time::GetTime()
{
    static InternalCall<float()> s_Call("QuarnEngine.Time::get_time");
    return s_Call();
}

float Time::GetDeltaTime()
{
    static InternalCall<float()> s_Call("QuarnEngine.Time::get_deltaTime");
    return s_Call();
}

float Time::GetUnscaledDeltaTime()
{
    static InternalCall<float()> s_Call("QuarnEngine.Time::get_unscaledDeltaTime");
    return s_Call();
}

float Time::GetTimeSinceLevelLoad()
{
    static InternalCall<float()> s_Call("QuarnEngine.Time::get_timeSinceLevelLoad");
    return s_Call();
}

float Time::GetRealtimeSinceStartup()
{
    static InternalCall<float()> s_Call("QuarnEngine.Time::get_realtimeSinceStartup");
    return s_Call();
}

float Time::GetFixedDeltaTime()
{
    static InternalCall<float()> s_Call("QuarnEngine.Time::get_fixedDeltaTime");
    return s_Call();
}

void Time::SetFixedDeltaTime(float seconds)
{
    static InternalCall<void(float)> s_Call("QuarnEngine.Time::set_fixedDeltaTime");
    s_Call(seconds);
}

float Time::GetTimeScale()
{
    static InternalCall<float()> s_Call("QuarnEngine.Time::get_timeScale");
    return s_Call();
}

void Time::SetTimeScale(float scale)
{
    static InternalCall<void(float)> s_Call("QuarnEngine.Time::set_timeScale");
    s_Call(scale);
}

int32_t Time::GetFrameCount()
{
    static InternalCall<int32_t()> s_Call("QuarnEngine.Time::get_frameCount");
    return s_Call();
}

void Application::Quit(int32_t exitCode)
{
    static InternalCall<void(int32_t)> s_Call("QuarnEngine.Application::Quit");
    s_Call(exitCode);
}

void Application::CancelQuit()
{
    static InternalCall<void()> s_Call("QuarnEngine.Application::CancelQuit");
    s_Call();
}

bool Application::IsBatchMode()
{
    static InternalCall<bool()> s_Call("QuarnEngine.Application::get_isBatchMode");
    return s_Call();
}

std::string Application::GetProductName()
{
    static InternalCall<String*()> s_Call("QuarnEngine.Application::get_productName");
    return s_Call()->Utf8();
}

std::string Application::GetCompanyName()
{
    static InternalCall<String*()> s_Call("QuarnEngine.Application::get_companyName");
    return s_Call()->Utf8();
}

std::string Application::GetVersion()
{
    static InternalCall<String*()> s_Call("QuarnEngine.Application::get_version");
    return s_Call()->Utf8();
}

std::string Application::GetPersistentDataPath()
{
    static InternalCall<String*()> s_Call("QuarnEngine.Application::get_persistentDataPath");
    return s_Call()->Utf8();
}

std::string Application::GetStreamingAssetsPath()
{
    static InternalCall<String*()> s_Call("QuarnEngine.Application::get_streamingAssetsPath");
    return s_Call()->Utf8();
}

std::string Application::GetEngineVersion()
{
    static InternalCall<String*()> s_Call("QuarnEngine.Application::get_quarnVersion");
    return s_Call()->Utf8();
}

std::string Application::GetCommandLineValue(std::string_view option)
{
    static InternalCall<String*(String*)> s_Call("QuarnEngine.Application::GetValueForARGV");
    return s_Call(String::New(option))->Utf8();
}

// --- The player, and the machine ---

bool Input::GetKey(std::string_view name)
{
    static InternalCall<bool(String*)> s_Call("QuarnEngine.Internal.InputUnsafeUtility::GetKeyString");
    return s_Call(String::New(name));
}

bool Input::GetKeyDown(std::string_view name)
{
    static InternalCall<bool(String*)> s_Call("QuarnEngine.Internal.InputUnsafeUtility::GetKeyDownString");
    return s_Call(String::New(name));
}

bool Input::GetKeyUp(std::string_view name)
{
    static InternalCall<bool(String*)> s_Call("QuarnEngine.Internal.InputUnsafeUtility::GetKeyUpString");
    return s_Call(String::New(name));
}

bool Input::GetAnyKeyDown()
{
    static InternalCall<bool()> s_Call("QuarnEngine.Input::get_anyKeyDown");
    return s_Call();
}

float Input::GetAxis(std::string_view name)
{
    static InternalCall<float(String*)> s_Call("QuarnEngine.Internal.InputUnsafeUtility::GetAxis");
    return s_Call(String::New(name));
}

float Input::GetAxisRaw(std::string_view name)
{
    static InternalCall<float(String*)> s_Call("QuarnEngine.Internal.InputUnsafeUtility::GetAxisRaw");
    return s_Call(String::New(name));
}

bool Input::GetButton(std::string_view name)
{
    static InternalCall<bool(String*)> s_Call("QuarnEngine.Internal.InputUnsafeUtility::GetButton");
    return s_Call(String::New(name));
}

bool Input::GetButtonDown(std::string_view name)
{
    static InternalCall<bool(String*)> s_Call("QuarnEngine.Internal.InputUnsafeUtility::GetButtonDown");
    return s_Call(String::New(name));
}

bool Input::GetButtonUp(std::string_view name)
{
    static InternalCall<bool(String*)> s_Call("QuarnEngine.Internal.InputUnsafeUtility::GetButtonUp");
    return s_Call(String::New(name));
}

Vector3 Input::GetMousePosition()
{
    static InternalCall<void(Vector3*)> s_Call("QuarnEngine.Input::get_mousePosition_Injected");
    Vector3 position;
    s_Call(&position);
    return position;
}

Vector2 Input::GetMouseScrollDelta()
{
    static InternalCall<void(Vector2*)> s_Call("QuarnEngine.Input::get_mouseScrollDelta_Injected");
    Vector2 delta;
    s_Call(&delta);
    return delta;
}

bool Input::GetMouseButton(int32_t button)
{
    static InternalCall<bool(int32_t)> s_Call("QuarnEngine.Input::GetMouseButton");
    return s_Call(button);
}

bool Input::GetMouseButtonDown(int32_t button)
{
    static InternalCall<bool(int32_t)> s_Call("QuarnEngine.Input::GetMouseButtonDown");
    return s_Call(button);
}

bool Input::GetMouseButtonUp(int32_t button)
{
    static InternalCall<bool(int32_t)> s_Call("QuarnEngine.Input::GetMouseButtonUp");
    return s_Call(button);
}

std::string Input::GetInputString()
{
    static InternalCall<String*()> s_Call("QuarnEngine.Input::get_inputString");
    return s_Call()->Utf8();
}

int32_t Screen::GetWidth()
{
    static InternalCall<int32_t()> s_Call("QuarnEngine.Screen::get_width");
    return s_Call();
}

int32_t Screen::GetHeight()
{
    static InternalCall<int32_t()> s_Call("QuarnEngine.Screen::get_height");
    return s_Call();
}

FullScreenMode Screen::GetFullScreenMode()
{
    static InternalCall<FullScreenMode()> s_Call("QuarnEngine.Screen::get_fullScreenMode");
    return s_Call();
}

void Screen::SetResolution(int32_t width, int32_t height, FullScreenMode mode)
{
    static InternalCall<void(int32_t, int32_t, FullScreenMode, const RefreshRate*)> s_Call(
        "QuarnEngine.Screen::SetResolution_Injected");
    const RefreshRate any;
    s_Call(width, height, mode, &any);
}

Array<Resolution>* Screen::GetResolutions()
{
    static InternalCall<Array<Resolution>*()> s_Call("QuarnEngine.Screen::get_resolutions");
    return s_Call();
}

void Screen::GetDisplayLayout(List<DisplayInfo>* displays)
{
    static InternalCall<void(List<DisplayInfo>*)> s_Call("QuarnEngine.Screen::GetDisplayLayoutImpl");
    s_Call(displays);
}

AsyncOperation* Screen::MoveMainWindowTo(const DisplayInfo& display, Vector2Int position)
{
    static InternalCall<AsyncOperation*(const DisplayInfo*, const Vector2Int*)> s_Call(
        "QuarnEngine.Screen::MoveMainWindowImpl_Injected");
    return s_Call(&display, &position);
}

std::string SystemInfo::GetOperatingSystem()
{
    static InternalCall<String*()> s_Call("QuarnEngine.SystemInfo::GetOperatingSystem");
    return s_Call()->Utf8();
}

std::string SystemInfo::GetDeviceModel()
{
    static InternalCall<String*()> s_Call("QuarnEngine.SystemInfo::GetDeviceModel");
    return s_Call()->Utf8();
}

std::string SystemInfo::GetProcessorType()
{
    static InternalCall<String*()> s_Call("QuarnEngine.SystemInfo::GetProcessorType");
    return s_Call()->Utf8();
}

std::string SystemInfo::GetGraphicsDeviceName()
{
    static InternalCall<String*()> s_Call("QuarnEngine.SystemInfo::GetGraphicsDeviceName");
    return s_Call()->Utf8();
}

int32_t SystemInfo::GetProcessorCount()
{
    static InternalCall<int32_t()> s_Call("QuarnEngine.SystemInfo::GetProcessorCount");
    return s_Call();
}

int32_t SystemInfo::GetSystemMemorySize()
{
    static InternalCall<int32_t()> s_Call("QuarnEngine.SystemInfo::GetPhysicalMemoryMB");
    return s_Call();
}

int32_t SystemInfo::GetGraphicsMemorySize()
{
    static InternalCall<int32_t()> s_Call("QuarnEngine.SystemInfo::GetGraphicsMemorySize");
    return s_Call();
}

int32_t PlayerPrefs::GetInt(std::string_view key, int32_t otherwise)
{
    static InternalCall<int32_t(String*, int32_t)> s_Call("QuarnEngine.PlayerPrefs::GetInt");
    return s_Call(String::New(key), otherwise);
}

void PlayerPrefs::SetInt(std::string_view key, int32_t value)
{
    static InternalCall<void(String*, int32_t)> s_Call("QuarnEngine.PlayerPrefs::TrySetInt");
    s_Call(String::New(key), value);
}

float PlayerPrefs::GetFloat(std::string_view key, float otherwise)
{
    static InternalCall<float(String*, float)> s_Call("QuarnEngine.PlayerPrefs::GetFloat");
    return s_Call(String::New(key), otherwise);
}

void PlayerPrefs::SetFloat(std::string_view key, float value)
{
    static InternalCall<void(String*, float)> s_Call("QuarnEngine.PlayerPrefs::TrySetFloat");
    s_Call(String::New(key), value);
}

std::string PlayerPrefs::GetString(std::string_view key, std::string_view otherwise)
{
    static InternalCall<String*(String*, String*)> s_Call("QuarnEngine.PlayerPrefs::GetString");
    return s_Call(String::New(key), String::New(otherwise))->Utf8();
}

void PlayerPrefs::SetString(std::string_view key, std::string_view value)
{
    static InternalCall<void(String*, String*)> s_Call("QuarnEngine.PlayerPrefs::TrySetSetString");
    s_Call(String::New(key), String::New(value));
}

bool PlayerPrefs::HasKey(std::string_view key)
{
    static InternalCall<bool(String*)> s_Call("QuarnEngine.PlayerPrefs::HasKey");
    return s_Call(String::New(key));
}

void PlayerPrefs::DeleteKey(std::string_view key)
{
    static InternalCall<void(String*)> s_Call("QuarnEngine.PlayerPrefs::DeleteKey");
    s_Call(String::New(key));
}

void PlayerPrefs::DeleteAll()
{
    static InternalCall<void()> s_Call("QuarnEngine.PlayerPrefs::DeleteAll");
    s_Call();
}

void PlayerPrefs::Save()
{
    static InternalCall<void()> s_Call("QuarnEngine.PlayerPrefs::Save");
    s_Call();
}

Array<String*>* QualitySettings::GetNames()
{
    static InternalCall<Array<String*>*()> s_Call("QuarnEngine.QualitySettings::get_names");
    return s_Call();
}

int32_t QualitySettings::GetQualityLevel()
{
    static InternalCall<int32_t()> s_Call("QuarnEngine.QualitySettings::GetQualityLevel");
    return s_Call();
}

void QualitySettings::SetQualityLevel(int32_t level, bool applyExpensiveChanges)
{
    static InternalCall<void(int32_t, bool)> s_Call("QuarnEngine.QualitySettings::SetQualityLevel");
    s_Call(level, applyExpensiveChanges);
}

// --- Scenes and assets ---

bool Scene::IsValid() const
{
    static InternalCall<bool(Scene)> s_Call("QuarnEngine.SceneManagement.Scene::IsValidInternal");
    return s_Call(*this);
}

bool Scene::IsLoaded() const
{
    static InternalCall<bool(Scene)> s_Call("QuarnEngine.SceneManagement.Scene::GetIsLoadedInternal");
    return s_Call(*this);
}

std::string Scene::GetName() const
{
    static InternalCall<String*(Scene)> s_Call("QuarnEngine.SceneManagement.Scene::GetNameInternal");
    String* name = s_Call(*this);
    return name ? name->Utf8() : std::string();
}

Array<GameObject*>* Scene::GetRootGameObjects() const
{
    static InternalCall<void(Scene, List<GameObject*>*)> s_Call(
        "QuarnEngine.SceneManagement.Scene::GetRootGameObjectsInternal");
    auto* roots = New<List<GameObject*>>();
    s_Call(*this, roots);
    auto* result = Array<GameObject*>::New(roots->Count());
    std::copy(roots->begin(), roots->end(), result->begin());
    return result;
}

namespace
{

AsyncOperation* LoadScene(std::string_view name, bool additive, int32_t localPhysics, bool mustCompleteNextFrame)
{
    struct Parameters
    {
        int32_t mode;
        int32_t localPhysics;
    };
    static InternalCall<AsyncOperation*(String*, int32_t buildIndex, const Parameters*, bool)> s_Call(
        "QuarnEngine.SceneManagement.SceneManagerAPIInternal::LoadSceneAsyncNameIndexInternal_Injected");
    const Parameters parameters = {additive, localPhysics};
    return s_Call(String::New(name), -1, &parameters, mustCompleteNextFrame);
}

} // namespace

void SceneManager::LoadScene(std::string_view name, bool additive, int32_t localPhysics)
{
    QuarnEngine::LoadScene(name, additive, localPhysics, true);
}

AsyncOperation* SceneManager::LoadSceneAsync(std::string_view name, bool additive, int32_t localPhysics)
{
    return QuarnEngine::LoadScene(name, additive, localPhysics, false);
}

AsyncOperation* SceneManager::UnloadSceneAsync(Scene scene)
{
    static InternalCall<AsyncOperation*(const Scene*, int32_t options)> s_Call(
        "QuarnEngine.SceneManagement.SceneManager::UnloadSceneAsyncInternal_Injected");
    return s_Call(&scene, 0);
}

int32_t SceneManager::GetSceneCount()
{
    static InternalCall<int32_t()> s_Call("QuarnEngine.SceneManagement.SceneManager::get_sceneCount");
    return s_Call();
}

Scene SceneManager::GetSceneAt(int32_t index)
{
    static InternalCall<void(int32_t, Scene*)> s_Call("QuarnEngine.SceneManagement.SceneManager::GetSceneAt_Injected");
    Scene scene;
    s_Call(index, &scene);
    return scene;
}

Scene SceneManager::GetSceneByName(std::string_view name)
{
    static InternalCall<void(String*, Scene*)> s_Call(
        "QuarnEngine.SceneManagement.SceneManager::GetSceneByName_Injected");
    Scene scene;
    s_Call(String::New(name), &scene);
    return scene;
}

Scene SceneManager::GetActiveScene()
{
    static InternalCall<void(Scene*)> s_Call("QuarnEngine.SceneManagement.SceneManager::GetActiveScene_Injected");
    Scene scene;
    s_Call(&scene);
    return scene;
}

bool SceneManager::SetActiveScene(Scene scene)
{
    static InternalCall<bool(const Scene*)> s_Call("QuarnEngine.SceneManagement.SceneManager::SetActiveScene_Injected");
    return s_Call(&scene);
}

Scene SceneManager::CreateScene(std::string_view name, int32_t localPhysics)
{
    static InternalCall<void(String*, const int32_t* localPhysics, Scene*)> s_Call(
        "QuarnEngine.SceneManagement.SceneManager::CreateScene_Injected");
    Scene scene;
    s_Call(String::New(name), &localPhysics, &scene);
    return scene;
}

void SceneManager::MoveGameObjectToScene(GameObject* root, Scene scene)
{
    static InternalCall<void(GameObject*, const Scene*)> s_Call(
        "QuarnEngine.SceneManagement.SceneManager::MoveGameObjectToScene_Injected");
    s_Call(root, &scene);
}

Object* Resources::Load(std::string_view path, Type* type)
{
    static InternalCall<Object*(String*, Type*)> s_Call("QuarnEngine.ResourcesAPIInternal::Load");
    return s_Call(String::New(path), type);
}

Array<Object*>* Resources::LoadAll(std::string_view folder, Type* type)
{
    static InternalCall<Array<Object*>*(String*, Type*)> s_Call("QuarnEngine.ResourcesAPIInternal::LoadAll");
    return s_Call(String::New(folder), type);
}

AsyncOperation* Resources::LoadAsync(std::string_view path)
{
    static InternalCall<AsyncOperation*(String*, Type*)> s_Call("QuarnEngine.ResourcesAPIInternal::LoadAsyncInternal");
    return s_Call(String::New(path), nullptr);
}

AsyncOperation* Resources::UnloadUnusedAssets()
{
    static InternalCall<AsyncOperation*()> s_Call("QuarnEngine.Resources::UnloadUnusedAssets");
    return s_Call();
}

// --- Attributes ---

RequireComponent::RequireComponent(TypeGetter first, TypeGetter second, TypeGetter third)
    : type0(Type::Get(first()))
    , type1(second ? Type::Get(second()) : nullptr)
    , type2(third ? Type::Get(third()) : nullptr)
{
}

} // namespace QuarnEngine
