#pragma once

// The native types that SCRIPT_VALUE_TYPES and SCRIPT_WRAPPED_TYPES name.

#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/PropertyName.h"
#include "Runtime/GUI/GUIStyle.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/BoundsInt.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/RectInt.h"
#include "Runtime/Math/RectOffset.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Math/int2_storage.h"

#include <type_traits>

/// Whether a value has the same bytes in an object and in a stream.
template <class T>
constexpr bool kIsStoredAsItLies = !std::is_same_v<T, Matrix4x4f> && !std::is_same_v<T, PropertyName>;
