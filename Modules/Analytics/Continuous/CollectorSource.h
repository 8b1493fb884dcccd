#pragma once

#include "Modules/Analytics/Continuous/Collector.h"
#include "Runtime/Mono/ScriptingTypes.h"

namespace ContinuousEvent
{

/// Makes the collectors of one name.
class CollectorSource
{
public:
    virtual ~CollectorSource() = default;
    virtual std::unique_ptr<Collector> CreateCollector() = 0;
};

/// Gives a value of the engine, which a function without arguments returns.
template <class T>
class NativeCollectorSource final : public CollectorSource
{
public:
    explicit NativeCollectorSource(T (*getValue)()) : m_GetValue(getValue) {}

    std::unique_ptr<Collector> CreateCollector() override
    {
        return std::make_unique<ValueCollector<T>>(std::make_shared<Provider>(m_GetValue));
    }

private:
    struct Provider final : ValueProvider<T>
    {
        explicit Provider(T (*getValue)()) : getValue(getValue) {}
        T Sample() override { return getValue(); }
        T (*getValue)();
    };

    T (*m_GetValue)();
};

class ManagedCollectorSource;

/// Values of scripts that can be gathered: "System.Single", "System.Double", "System.Int32" and "System.Int64", of
/// which samples keep the low half.
struct CollectorFactory
{
    /// Returns null for other types.
    static const CollectorFactory* Find(core::string_ref typeName);

    const char* typeName;
    std::unique_ptr<ManagedCollectorSource> (*createSource)(const CollectorFactory& factory,
                                                            ScriptingObjectPtr delegate);
    /// The array is one of the type; no more of it is used than there is. Returns false for a collector of other
    /// values.
    bool (*setHistogramThresholds)(Collector& collector, int32_t count, ScriptingArrayPtr thresholds);
};

/// Gives a value that a script's delegate returns. Main thread only.
class ManagedCollectorSource : public CollectorSource
{
public:
    explicit ManagedCollectorSource(const CollectorFactory& factory) : factory(factory) {}

    /// Replaces the delegate of the first collector that was made here, and of all that are made later.
    virtual void RebindDelegate(ScriptingObjectPtr delegate) = 0;

    const CollectorFactory& factory;
};

} // namespace ContinuousEvent
