#include "Runtime/Transform/TransformPath.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectManager.h"
#include "Runtime/Transform/Transform.h"

namespace
{
/// Paths come from anywhere: an endless one must not use up the stack.
constexpr uint32_t kMaximumNesting = 2000;
uint32_t s_Nesting = 0;

struct Nesting
{
    Nesting() { ++s_Nesting; }
    Nesting(const Nesting&) = delete;
    ~Nesting() { --s_Nesting; }
};

/// Up to the first "/", and what follows it.
struct SplitPath
{
    explicit SplitPath(core::string_ref path)
    {
        const size_t slash = path.find('/');
        isLast = slash == core::string_ref::npos;
        first = path.substr(0, slash);
        if (!isLast)
            rest = path.substr(slash + 1);
    }
    core::string_ref first, rest;
    bool isLast;
};
} // namespace

Transform* FindRelativeTransformWithPath(Transform& transform, core::string_ref path, bool activeOnly)
{
    const Nesting nesting;
    if (s_Nesting > kMaximumNesting)
        return nullptr;
    if (path.empty())
        return &transform;
    if (path[0] == '/')
        return FindTransformWithAbsolutePath(path);

    const SplitPath steps(path);
    if (steps.first == "..")
    {
        Transform* parent = transform.GetParent();
        return parent && !steps.isLast ? FindRelativeTransformWithPath(*parent, steps.rest) : parent;
    }
    for (uint32_t i = 0; i < transform.GetChildCount(); ++i)
    {
        Transform& child = transform.GetChild(i);
        if (activeOnly && !(child.GetGameObjectPtr() && child.GetGameObject().IsActive()))
            continue;
        if (steps.first != child.GetName())
            continue;
        if (steps.isLast)
            return &child;
        if (Transform* found = FindRelativeTransformWithPath(child, steps.rest))
            return found;
    }
    return nullptr;
}

Transform* FindTransformWithAbsolutePath(core::string_ref path)
{
    const bool fromRoot = !path.empty() && path[0] == '/';
    if (fromRoot)
        path = path.substr(1);
    if (path.empty())
        return nullptr;

    const SplitPath steps(path);
    Transform* found = nullptr;
    GetGameObjectManager().FindActive(
        [&](GameObject& gameObject)
        {
            if (steps.first != gameObject.GetName())
                return false;
            Transform* transform = gameObject.GetTransform();
            if (transform && !(fromRoot && transform->GetParent()))
                found = FindRelativeTransformWithPath(*transform, steps.rest, true);
            return found != nullptr;
        });
    return found;
}

void AppendTransformPath(core::string& path, core::string_ref name)
{
    if (!path.empty())
        path += '/';
    path += name;
}

core::string CalculateTransformPath(const Transform& transform, const Transform* root)
{
    core::string path;
    if (&transform == root)
        return path;
    if (transform.GetParent())
        path = CalculateTransformPath(*transform.GetParent(), root);
    AppendTransformPath(path, transform.GetName());
    return path;
}

Transform* FindChildRecursive(Transform& transform, core::string_ref name)
{
    const TransformAccess access = transform.GetTransformAccess();
    uint32_t slot = access.index;
    for (uint32_t left = access.hierarchy->deepChildCount[slot]; left != 0;
         --left, slot = access.hierarchy->nextIndex[slot])
        if (name == access.hierarchy->transformPointers[slot]->GetName())
            return access.hierarchy->transformPointers[slot];
    return nullptr;
}
