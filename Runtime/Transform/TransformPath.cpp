/*
 * Finds transforms by a path of names, and writes such paths. A look-up takes one step at a time:
 * FindRelative hands the path to FindFrom, which matches a child or goes up to the parent and
 * calls FindRelative with the rest. A leading slash leads to FindAbsolute and the active game
 * objects instead. If the rest isn't found below one match, the next of the same name is tried. A
 * PathLookup remembers the failed attempts of one path, so it must not be used for a second one.
 */
#include "Runtime/Transform/TransformPath.h"

#include "Runtime/Core/HashSet.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectManager.h"
#include "Runtime/Transform/Transform.h"

namespace
{
/// The path up to the first "/", and what follows it.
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

/// One look-up. Where several transforms have the same name, it tries one after the other.
class PathLookup
{
public:
    // A name such as "a..b" sets this too, which costs some memory but doesn't change the result.
    // Without either sign a path just leads down, and meets no transform twice at the same step.
    explicit PathLookup(core::string_ref path)
        : m_MayReturn(path.find("..") != core::string_ref::npos || path.find("//") != core::string_ref::npos)
    {
    }

    Transform* FindRelative(Transform& transform, core::string_ref path, bool activeOnly)
    {
        // A path that ends in a slash gets here with nothing left, so "Hips/" finds the same as
        // "Hips".
        if (path.empty())
            return &transform;
        // The filtered step stays out of the memory, whose key doesn't tell whether inactive
        // children were left out.
        return activeOnly ? FindFrom(transform, path, true)
                          : TryOnce(&transform, path, [&] { return FindFrom(transform, path, false); });
    }

    Transform* FindAbsolute(core::string_ref path)
    {
        return TryOnce(nullptr, path, [&] { return FindFromActiveGameObjects(path); });
    }

private:
    struct Attempt
    {
        const Transform* from;
        // Enough to identify the rest, since each rest is a tail of the same path.
        size_t lengthOfRest;
        bool operator==(const Attempt&) const = default;
    };
    struct HashAttempt
    {
        uint32_t operator()(const Attempt& attempt) const
        {
            return core::hash<const Transform*>()(attempt.from) ^ core::HashInteger(uint32_t(attempt.lengthOfRest));
        }
    };

    /// A path that goes back up meets the same transforms again, by each of several children of one name: without a
    /// memory, the time would grow with every step by that factor.
    template <class Find>
    Transform* TryOnce(const Transform* from, core::string_ref path, Find find)
    {
        constexpr uint32_t kMaximumNesting = 2000; // paths come from anywhere, and must not use up the stack
        const Attempt attempt = {from, path.size()};
        // With three children named a and the path "a/../a/../b", a missing b is sought once below
        // their parent; the memory answers the other eight times.
        if (m_Nesting == kMaximumNesting || (m_MayReturn && m_Failed.contains(attempt)))
            return nullptr;
        ++m_Nesting;
        Transform* found = find();
        --m_Nesting;
        if (!found && m_MayReturn)
            m_Failed.insert(attempt);
        return found;
    }

    Transform* FindFrom(Transform& transform, core::string_ref path, bool activeOnly);
    Transform* FindFromActiveGameObjects(core::string_ref path);

    const bool m_MayReturn;
    uint32_t m_Nesting = 0;
    core::hash_set<Attempt, HashAttempt> m_Failed{kMemTempAlloc};
};

Transform* PathLookup::FindFrom(Transform& transform, core::string_ref path, bool activeOnly)
{
    if (path[0] == '/')
        return FindAbsolute(path);
    const SplitPath steps(path);
    if (steps.first == "..")
    {
        Transform* parent = transform.GetParent();
        // The filter ends with the first step even if that goes up: "../x" may give an inactive x.
        return parent && !steps.isLast ? FindRelative(*parent, steps.rest, false) : parent;
    }
    for (Transform& child : transform.GetChildren())
    {
        if (activeOnly && !(child.GetGameObjectPtr() && child.GetGameObject().IsActive()))
            continue;
        if (steps.first != child.GetName())
            continue;
        if (steps.isLast)
            return &child;
        if (Transform* found = FindRelative(child, steps.rest, false))
            return found;
    }
    return nullptr;
}

Transform* PathLookup::FindFromActiveGameObjects(core::string_ref path)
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
            // For "/a/b/c", a must be an active root and b active, while c may be inactive.
            if (transform && !(fromRoot && transform->GetParent()))
                found = FindRelative(*transform, steps.rest, true);
            return found != nullptr;
        });
    return found;
}
} // namespace

Transform* FindRelativeTransformWithPath(Transform& transform, core::string_ref path, bool activeOnly)
{
    return PathLookup(path).FindRelative(transform, path, activeOnly);
}

Transform* FindTransformWithAbsolutePath(core::string_ref path)
{
    return PathLookup(path).FindAbsolute(path);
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
    // Parents are written first. For Head in Hips/Spine/Head, the root Hips gives "Spine/Head";
    // with a null root the climb goes to the top and Hips is included.
    if (transform.GetParent())
        path = CalculateTransformPath(*transform.GetParent(), root);
    AppendTransformPath(path, transform.GetName());
    return path;
}

Transform* FindChildRecursive(Transform& transform, core::string_ref name)
{
    const TransformAccess access = transform.GetTransformAccess();
    uint32_t slot = access.index;
    // The count includes the transform itself, and ends the walk before nextIndex leads out of the
    // subtree.
    for (uint32_t left = access.hierarchy->deepChildCount[slot]; left != 0;
         --left, slot = access.hierarchy->nextIndex[slot])
        if (name == access.hierarchy->transformPointers[slot]->GetName())
            return access.hierarchy->transformPointers[slot];
    return nullptr;
}
