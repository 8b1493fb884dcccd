/*
 * Lets script delegates serve as sources of values for collectors. A table maps the name of a
 * script type to a factory, whose source makes collectors with a provider that invokes the
 * delegate for each sample. Source and providers hold separate strong handles to the delegate, so
 * either can outlive the other. Replacing a delegate has to update both the source, for later
 * collectors, and the provider it remembers.
 */
#include "Modules/Analytics/Continuous/CollectorSource.h"

#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <algorithm>
#include <limits>

namespace ContinuousEvent
{
namespace
{
/// Keeps the delegate alive.
template <class T>
class ManagedValueProvider final : public ValueProvider<T>
{
public:
    explicit ManagedValueProvider(ScriptingObjectPtr delegate) { SetDelegate(delegate); }
    ~ManagedValueProvider() override { m_Delegate.Release(); }

    void SetDelegate(ScriptingObjectPtr delegate)
    {
        m_Delegate.ReleaseAndClear();
        m_Delegate.AcquireStrong(delegate);
        // Looked up once here, not for each sample. It must be renewed with the delegate, as it
        // belongs to that object's class.
        m_Invoke = scripting_class_get_method_from_name(scripting_object_get_class(delegate), "Invoke", 0);
    }

    /// Returns 0 when the script throws.
    T Sample() override
    {
        if (!m_Invoke)
            return 0;
        ScriptingArguments none;
        ScriptingExceptionPtr exception = nullptr;
        const ScriptingObjectPtr result =
            scripting_method_invoke(m_Invoke, m_Delegate.Resolve(), none, &exception, false);
        // The boxed result is read as a T without a check of its type. For a System.Int64 read as
        // int32_t, 4294967301, which is 2^32 + 5, gives 5 on a little-endian machine.
        return exception || !result ? T(0) : *static_cast<const T*>(scripting_object_unbox(result));
    }

private:
    ScriptingGCHandle m_Delegate;
    ScriptingMethodPtr m_Invoke = nullptr;
};

template <class T>
class ManagedSource final : public ManagedCollectorSource
{
public:
    ManagedSource(const CollectorFactory& factory, ScriptingObjectPtr delegate) : ManagedCollectorSource(factory)
    {
        m_Delegate.AcquireStrong(delegate);
    }
    ~ManagedSource() override { m_Delegate.Release(); }

    std::unique_ptr<Collector> CreateCollector() override
    {
        auto provider = std::make_shared<ManagedValueProvider<T>>(m_Delegate.Resolve());
        // Shared ownership keeps this provider valid for RebindDelegate even after its collector
        // is gone.
        if (!m_FirstProvider)
            m_FirstProvider = provider;
        return std::make_unique<ValueCollector<T>>(std::move(provider));
    }

    void RebindDelegate(ScriptingObjectPtr delegate) override
    {
        m_Delegate.ReleaseAndClear();
        m_Delegate.AcquireStrong(delegate);
        if (m_FirstProvider)
            m_FirstProvider->SetDelegate(delegate);
    }

private:
    ScriptingGCHandle m_Delegate;
    std::shared_ptr<ManagedValueProvider<T>> m_FirstProvider;
};

template <class T>
std::unique_ptr<ManagedCollectorSource> CreateSource(const CollectorFactory& factory, ScriptingObjectPtr delegate)
{
    return std::make_unique<ManagedSource<T>>(factory, delegate);
}

template <class T, class Element>
bool SetHistogramThresholds(Collector& collector, int32_t count, ScriptingArrayPtr thresholds)
{
    // The cast fails when the collector gathers another type, such as the uint64_t of a marker.
    auto* const target = dynamic_cast<ValueCollector<T>*>(&collector);
    if (!target)
        return false;
    // The limits are those of T but have the type of the elements, so clamping happens before
    // narrowing: an int64_t of 5000000000 becomes 2147483647 for int32_t.
    constexpr Element kLargest = std::numeric_limits<T>::max(), kLowest = std::numeric_limits<T>::lowest();
    // A missing array counts as empty. No values, or a count of 0 or less, remove the thresholds.
    const int64_t length = thresholds ? int64_t(GetScriptingArrayLength(thresholds)) : 0;
    dynamic_array<T> values(kMemTempAlloc);
    for (int64_t i = 0; i < std::min<int64_t>(count, length); ++i)
        values.push_back(T(std::clamp(GetScriptingArrayElements<Element>(thresholds)[i], kLowest, kLargest)));
    target->SetHistogramThresholds(values.data(), values.size());
    return true;
}

template <class T, class Element = T>
constexpr CollectorFactory MakeFactory(const char* typeName)
{
    return {typeName, &CreateSource<T>, &SetHistogramThresholds<T, Element>};
}

// The entries need static storage: sources keep references to them, and the manager compares their
// addresses to tell whether two types are the same.
constexpr CollectorFactory kFactories[] = {MakeFactory<float>("System.Single"), MakeFactory<double>("System.Double"),
                                           MakeFactory<int32_t>("System.Int32"),
                                           MakeFactory<int32_t, int64_t>("System.Int64")};
} // namespace

const CollectorFactory* CollectorFactory::Find(core::string_ref typeName)
{
    const auto* const found =
        std::find_if(std::begin(kFactories), std::end(kFactories),
                     [&](const CollectorFactory& factory) { return typeName == factory.typeName; });
    return found != std::end(kFactories) ? found : nullptr;
}

} // namespace ContinuousEvent
