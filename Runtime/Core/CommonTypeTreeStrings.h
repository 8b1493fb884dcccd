#pragma once

#include "Runtime/Core/StringRef.h"

#include <cstdint>

// The names that occur in nearly every type tree, once, back to back. Stored files refer to them by their offsets, so
// no byte here may ever change.

// clang-format off
#define COMMON_TYPE_TREE_STRINGS \
    "AABB\0AnimationClip\0AnimationCurve\0AnimationState\0Array\0Base\0BitField\0bitset\0bool\0char\0" \
    "ColorRGBA\0Component\0data\0deque\0double\0dynamic_array\0FastPropertyName\0first\0float\0Font\0" \
    "GameObject\0Generic Mono\0GradientNEW\0GUID\0GUIStyle\0int\0list\0long long\0map\0Matrix4x4f\0MdFour\0" \
    "MonoBehaviour\0MonoScript\0m_ByteSize\0m_Curve\0m_EditorClassIdentifier\0m_EditorHideFlags\0m_Enabled\0" \
    "m_ExtensionPtr\0m_GameObject\0m_Index\0m_IsArray\0m_IsStatic\0m_MetaFlag\0m_Name\0m_ObjectHideFlags\0" \
    "m_PrefabInternal\0m_PrefabParentObject\0m_Script\0m_StaticEditorFlags\0m_Type\0m_Version\0Object\0pair\0" \
    "PPtr<Component>\0PPtr<GameObject>\0PPtr<Material>\0PPtr<MonoBehaviour>\0PPtr<MonoScript>\0PPtr<Object>\0" \
    "PPtr<Prefab>\0PPtr<Sprite>\0PPtr<TextAsset>\0PPtr<Texture>\0PPtr<Texture2D>\0PPtr<Transform>\0Prefab\0" \
    "Quaternionf\0Rectf\0RectInt\0RectOffset\0second\0set\0short\0size\0SInt16\0SInt32\0SInt64\0SInt8\0" \
    "staticvector\0string\0TextAsset\0TextMesh\0Texture\0Texture2D\0Transform\0TypelessData\0UInt16\0UInt32\0" \
    "UInt64\0UInt8\0unsigned int\0unsigned long long\0unsigned short\0vector\0Vector2f\0Vector3f\0Vector4f\0" \
    "m_ScriptingClassIdentifier\0Gradient\0Type*\0int2_storage\0int3_storage\0BoundsInt\0" \
    "m_CorrespondingSourceObject\0m_PrefabInstance\0m_PrefabAsset\0FileSize\0Hash128\0"
// clang-format on

inline constexpr size_t kCommonTypeTreeStringsSize = sizeof(COMMON_TYPE_TREE_STRINGS);
static_assert(kCommonTypeTreeStringsSize == 1170);

extern const char CommonTypeTreeStrings[kCommonTypeTreeStringsSize];

/// Set in a stored name's offset that counts from CommonTypeTreeStrings, and not from the tree's own names.
inline constexpr uint32_t kCommonTypeTreeStringFlag = 0x80000000;

inline bool IsCommonTypeTreeString(const char* text)
{
    return text >= CommonTypeTreeStrings && text < CommonTypeTreeStrings + kCommonTypeTreeStringsSize;
}

/// The common copy of a name, or null when it has none. Common names can then be compared by their pointers.
const char* InternTypeTreeString(core::string_ref text);

/// A common name that is known when compiling. Other names don't compile.
struct CommonTypeTreeName
{
    consteval CommonTypeTreeName(const char* name) : offset(0)
    {
        const char* text = COMMON_TYPE_TREE_STRINGS;
        while (core::string_ref(text + offset) != name)
            offset += __builtin_strlen(text + offset) + 1;
    }

    uint32_t offset;
};

/// The common copy: `node.type == CommonTypeTreeString("Array")`.
inline const char* CommonTypeTreeString(CommonTypeTreeName name)
{
    return CommonTypeTreeStrings + name.offset;
}
