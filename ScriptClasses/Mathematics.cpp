/*
 * Hands the work on quaternions, curves, gradients, offsets and random numbers to the engine's own
 * functions. Methods keep their InternalCall in a static local, which is built once, when the
 * method first runs, and used again after that. Structs go in by pointer, and a struct that comes
 * back is written into a local variable through the last pointer; numbers and arrays are returned
 * directly. Curves, gradients and offsets hold a pointer from the engine: the constructor fetches
 * it before other calls use the object, and the destructor gives it back.
 */
#include "ScriptClasses/QuarnEngine.h"

// The values that the player computes for scripts, and those that it keeps for them.

namespace QuarnEngine
{

namespace
{
// Pi / 180: 90 degrees times this are about 1.5708 radians.
constexpr float kRadians = 0.0174532924F;

/// What is 0 but for rounding stays there, instead of near 360.
float MakePositive(float degrees)
{
    // With -90 the result is 270, but -0.001 is returned as it is, so an angle can be slightly
    // below 0. Nothing is taken off angles of 360 or more.
    constexpr float kRounding = 0.005F;
    return degrees < -kRounding ? degrees + 360 : degrees;
}
} // namespace

Quaternion Quaternion::Euler(const Vector3& degrees)
{
    static InternalCall<void(const Vector3*, Quaternion*)> s_Call(
        "QuarnEngine.Quaternion::Internal_FromEulerRad_Injected");
    // The engine's function takes radians, while callers give degrees: 180 becomes about 3.14159.
    const Vector3 radians = degrees * kRadians;
    Quaternion rotation;
    s_Call(&radians, &rotation);
    return rotation;
}

Vector3 Quaternion::EulerAngles() const
{
    static InternalCall<void(const Quaternion*, Vector3*)> s_Call(
        "QuarnEngine.Quaternion::Internal_ToEulerRad_Injected");
    Vector3 radians;
    s_Call(this, &radians);
    // Undoes the factor that Euler applies: -1.5708 radians become about -90 degrees, which
    // MakePositive then turns into 270.
    const Vector3 degrees = radians * (1 / kRadians);
    return {MakePositive(degrees.x), MakePositive(degrees.y), MakePositive(degrees.z)};
}

Quaternion Quaternion::LookRotation(const Vector3& forward, const Vector3& up)
{
    static InternalCall<void(const Vector3*, const Vector3*, Quaternion*)> s_Call(
        "QuarnEngine.Quaternion::LookRotation_Injected");
    Quaternion rotation;
    s_Call(&forward, &up, &rotation);
    return rotation;
}

Quaternion Quaternion::Slerp(const Quaternion& from, const Quaternion& to, float t)
{
    static InternalCall<void(const Quaternion*, const Quaternion*, float, Quaternion*)> s_Call(
        "QuarnEngine.Quaternion::Slerp_Injected");
    Quaternion rotation;
    s_Call(&from, &to, t, &rotation);
    return rotation;
}

// --- Curves ---

AnimationCurve::AnimationCurve(std::initializer_list<Keyframe> keys)
{
    static InternalCall<void*(Array<Keyframe>*)> s_Call("QuarnEngine.AnimationCurve::Internal_Create");
    // The engine takes an array, so the keys are put into a new one first. What comes back is the
    // handle that the destructor needs.
    m_Curve = s_Call(Array<Keyframe>::New(keys));
}

// Destructors are noexcept unless they say otherwise, and an exception that left the engine's call
// would then end the program.
AnimationCurve::~AnimationCurve() noexcept(false)
{
    // Takes the handle itself, while calls such as Evaluate take the curve object.
    static InternalCall<void(void*)> s_Call("QuarnEngine.AnimationCurve::Internal_Destroy");
    s_Call(m_Curve);
}

float AnimationCurve::Evaluate(float time)
{
    static InternalCall<float(AnimationCurve*, float)> s_Call("QuarnEngine.AnimationCurve::Evaluate");
    return s_Call(this, time);
}

Array<Keyframe>* AnimationCurve::GetKeys()
{
    static InternalCall<Array<Keyframe>*(AnimationCurve*)> s_Call("QuarnEngine.AnimationCurve::GetKeys");
    return s_Call(this);
}

void AnimationCurve::SetKeys(Array<Keyframe>* keys)
{
    static InternalCall<void(AnimationCurve*, Array<Keyframe>*)> s_Call("QuarnEngine.AnimationCurve::SetKeys");
    s_Call(this, keys);
}

int32_t AnimationCurve::AddKey(float time, float value)
{
    static InternalCall<int32_t(AnimationCurve*, float, float)> s_Call("QuarnEngine.AnimationCurve::AddKey");
    return s_Call(this, time, value);
}

int32_t AnimationCurve::AddKey(const Keyframe& key)
{
    // A whole key has an engine function of its own, which takes the struct by pointer instead of
    // a time and a value.
    static InternalCall<int32_t(AnimationCurve*, const Keyframe*)> s_Call(
        "QuarnEngine.AnimationCurve::AddKey_Internal_Injected");
    return s_Call(this, &key);
}

void AnimationCurve::RemoveKey(int32_t index)
{
    static InternalCall<void(AnimationCurve*, int32_t)> s_Call("QuarnEngine.AnimationCurve::RemoveKey");
    s_Call(this, index);
}

void AnimationCurve::SetWrapModes(WrapMode before, WrapMode after)
{
    // Each end of the curve has its own setter: one is for times before the first key, the other
    // for times after the last.
    static InternalCall<void(AnimationCurve*, WrapMode)> s_SetBefore("QuarnEngine.AnimationCurve::set_preWrapMode");
    static InternalCall<void(AnimationCurve*, WrapMode)> s_SetAfter("QuarnEngine.AnimationCurve::set_postWrapMode");
    s_SetBefore(this, before);
    s_SetAfter(this, after);
}

// --- Gradients ---

Gradient::Gradient()
{
    static InternalCall<void*()> s_Call("QuarnEngine.Gradient::Init");
    m_Gradient = s_Call();
}

Gradient::~Gradient() noexcept(false)
{
    // Takes the gradient object and not the handle, unlike the curve's destructor, so m_Gradient
    // must still be set when this is called.
    static InternalCall<void(Gradient*)> s_Call("QuarnEngine.Gradient::Cleanup");
    if (m_Gradient)
        s_Call(this);
}

Color Gradient::Evaluate(float time)
{
    static InternalCall<void(Gradient*, float, Color*)> s_Call("QuarnEngine.Gradient::Evaluate_Injected");
    Color color;
    s_Call(this, time, &color);
    return color;
}

void Gradient::SetKeys(std::initializer_list<GradientColorKey> colors, std::initializer_list<GradientAlphaKey> alphas)
{
    static InternalCall<void(Gradient*, Array<GradientColorKey>*, Array<GradientAlphaKey>*)> s_Call(
        "QuarnEngine.Gradient::SetKeys");
    // Colours and alphas have separate keys, so each list becomes an array of its own.
    s_Call(this, Array<GradientColorKey>::New(colors), Array<GradientAlphaKey>::New(alphas));
}

Array<GradientColorKey>* Gradient::GetColorKeys()
{
    static InternalCall<Array<GradientColorKey>*(Gradient*)> s_Call("QuarnEngine.Gradient::get_colorKeys");
    return s_Call(this);
}

Array<GradientAlphaKey>* Gradient::GetAlphaKeys()
{
    static InternalCall<Array<GradientAlphaKey>*(Gradient*)> s_Call("QuarnEngine.Gradient::get_alphaKeys");
    return s_Call(this);
}

// --- Rectangles ---

RectOffset::RectOffset()
{
    static InternalCall<void*()> s_Call("QuarnEngine.RectOffset::InternalCreate");
    m_Offset = s_Call();
}

// Runs the default constructor first, because the setters work on an object that already has its
// m_Offset. After that the object counts as built, so if a setter throws, the destructor still
// runs and gives the offset back.
RectOffset::RectOffset(int32_t left, int32_t right, int32_t top, int32_t bottom) : RectOffset()
{
    static InternalCall<void(RectOffset*, int32_t)> s_SetLeft("QuarnEngine.RectOffset::set_left");
    static InternalCall<void(RectOffset*, int32_t)> s_SetRight("QuarnEngine.RectOffset::set_right");
    static InternalCall<void(RectOffset*, int32_t)> s_SetTop("QuarnEngine.RectOffset::set_top");
    static InternalCall<void(RectOffset*, int32_t)> s_SetBottom("QuarnEngine.RectOffset::set_bottom");
    s_SetLeft(this, left);
    s_SetRight(this, right);
    s_SetTop(this, top);
    s_SetBottom(this, bottom);
}

RectOffset::~RectOffset() noexcept(false)
{
    static InternalCall<void(void*)> s_Call("QuarnEngine.RectOffset::InternalDestroy");
    // Without a handle there is nothing to give back. The call takes the handle, not the object as
    // the one for gradients does.
    if (m_Offset)
        s_Call(m_Offset);
}

Rect RectOffset::Add(const Rect& rect)
{
    static InternalCall<void(RectOffset*, const Rect*, Rect*)> s_Call("QuarnEngine.RectOffset::Add_Injected");
    // The engine writes the new rectangle here, so the caller's stays as it was.
    Rect result;
    s_Call(this, &rect, &result);
    return result;
}

Rect RectOffset::Remove(const Rect& rect)
{
    static InternalCall<void(RectOffset*, const Rect*, Rect*)> s_Call("QuarnEngine.RectOffset::Remove_Injected");
    Rect result;
    s_Call(this, &rect, &result);
    return result;
}

// --- Random numbers ---

void Random::InitState(int32_t seed)
{
    static InternalCall<void(int32_t)> s_Call("QuarnEngine.Random::InitState");
    s_Call(seed);
}

float Random::GetValue()
{
    static InternalCall<float()> s_Call("QuarnEngine.Random::get_value");
    return s_Call();
}

// Range(0.0F, 10.0F) comes here, while Range(0, 10) goes to the overload for whole numbers. With
// one argument of each kind neither overload fits better, so the types must agree.
float Random::Range(float min, float max)
{
    static InternalCall<float(float, float)> s_Call("QuarnEngine.Random::Range");
    return s_Call(min, max);
}

int32_t Random::Range(int32_t min, int32_t max)
{
    // The overloads share a name in C++ but not in the engine, where the one for whole numbers is
    // RandomRangeInt.
    static InternalCall<int32_t(int32_t, int32_t)> s_Call("QuarnEngine.Random::RandomRangeInt");
    return s_Call(min, max);
}

Vector3 Random::InsideUnitSphere()
{
    static InternalCall<void(Vector3*)> s_Call("QuarnEngine.Random::get_insideUnitSphere_Injected");
    Vector3 point;
    s_Call(&point);
    return point;
}

Vector3 Random::OnUnitSphere()
{
    static InternalCall<void(Vector3*)> s_Call("QuarnEngine.Random::get_onUnitSphere_Injected");
    Vector3 point;
    s_Call(&point);
    return point;
}

Quaternion Random::Rotation()
{
    static InternalCall<void(Quaternion*)> s_Call("QuarnEngine.Random::get_rotationUniform_Injected");
    Quaternion rotation;
    s_Call(&rotation);
    return rotation;
}

float Mathf::PerlinNoise(float x, float y)
{
    static InternalCall<float(float, float)> s_Call("QuarnEngine.Mathf::PerlinNoise");
    return s_Call(x, y);
}

} // namespace QuarnEngine
