#pragma once

#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Modules/Animation/Playables/AnimatorEvaluationContext.h"
#include "Modules/Animation/Streams/StreamHandles.h"

/// What jobs of scripts may reach of one animator, and of the scene: each handle names an entry here.
///
///     TransformStreamHandle hand = bindings.BindStreamTransform(transform, avatarRoot);
///     ...                                          // the animator binds again, with what these want
///     bindings.ResolveStreams(context);
///     bindings.ReadScene();                        // before each pass
///
/// The main thread changes them; jobs read.
class AnimatorHandleBindings
{
public:
    /// A part of the pose: a transform, or a property of a component.
    struct StreamBinding
    {
        GenericBinding key; ///< of transforms, the position's
        core::string path;
        core::string property;
        uint32_t kind = kUnbound; ///< an AnimatedPropertyKind; kTransformPosition for the whole transform
        int32_t value = -1;       ///< its place among those of its type
        int32_t node = -1;        ///< of the avatar's skeleton
    };
    struct SceneProperty
    {
        GenericBinding key;
        Transform* transform = nullptr; ///< null once it is destroyed, as is the curve's target
        BoundCurve curve;
        float value = 0;
        int32_t intValue = 0;
    };

    AnimatorHandleBindings() = default;
    AnimatorHandleBindings(const AnimatorHandleBindings&) = delete;
    ~AnimatorHandleBindings() { UnbindScene(); }

    // --- Binding. Types are those of scripts; one that no component has gives a handle that leads nowhere ---

    /// The same transform always gets the same handle.
    TransformStreamHandle BindStreamTransform(const Transform& transform, const Transform& root);
    PropertyStreamHandle BindStreamProperty(Transform& transform, const Transform& root, ScriptingClassPtr type,
                                            core::string_ref property, bool isObject);
    /// Binds a value that jobs hand on to others, and that exists nowhere else.
    PropertyStreamHandle BindCustomStreamProperty(core::string_ref property, uint32_t kind);
    TransformSceneHandle BindSceneTransform(Transform& transform);
    PropertySceneHandle BindSceneProperty(Transform& transform, ScriptingClassPtr type, core::string_ref property,
                                          bool isObject);
    void UnbindStreams() { m_Streams.clear(); }
    void UnbindScene();

    // --- For the animator ---

    /// The values that must be in the outputs, whether clips drive them or not.
    dynamic_array<GenericBinding> GetDrivenValues() const;
    /// Whether any transform is missing there. The avatar may be null.
    bool HasTransformsOutside(const AvatarConstant* avatar) const;
    /// Finds the parts of the pose that handles name. Missing ones are logged.
    void ResolveStreams(const AnimatorEvaluationContext& context);
    void ResolveScene();
    /// Waits for the jobs of all transforms, and reads the properties.
    void ReadScene();

    // --- For handles. Null when there is no such entry ---

    const StreamBinding* FindStream(int32_t binding) const { return Find(m_Streams, binding); }
    Transform* FindSceneTransform(int32_t binding) const
    {
        Transform* const* transform = Find(m_SceneTransforms, binding);
        return transform ? *transform : nullptr;
    }
    const SceneProperty* FindSceneProperty(int32_t binding) const { return Find(m_SceneProperties, binding); }
    void ResolveSceneProperty(int32_t binding);

private:
    template <class T>
    static const T* Find(const dynamic_array<T>& bindings, int32_t binding)
    {
        return binding >= 0 && size_t(binding) < bindings.size() ? &bindings[binding] : nullptr;
    }
    static void OnObjectEvent(void* userData, Object* object, int32_t event);
    static bool CreateKey(core::string_ref path, ScriptingClassPtr type, core::string_ref property, bool isObject,
                          GenericBinding& key);
    static int32_t FindValue(const StreamBinding& binding, const ClipBindingSet& clips);

    void Watch(Object* object);
    void Bind(SceneProperty& property);

    dynamic_array<StreamBinding> m_Streams{kMemAnimation};
    dynamic_array<Transform*> m_SceneTransforms{kMemAnimation}; // null once they are destroyed
    dynamic_array<SceneProperty> m_SceneProperties{kMemAnimation};
    dynamic_array<Object*> m_Watched{kMemAnimation};
};
