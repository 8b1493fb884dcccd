#pragma once

#include <cstdint>

/// A draw that may have to be made for each eye. Devices whose writer takes it as the arguments of
/// StereoGlobalsState::Draw lead all their draws through it:
///
///     const EyeDraw arguments(draw);    // draw(instance multiplier); it must stay
///     m_StereoState.Draw(&arguments);
class EyeDraw
{
public:
    template <class Function>
    explicit EyeDraw(const Function& draw)
        : m_Run([](const void* function, uint32_t instanceMultiplier)
                { (*static_cast<const Function*>(function))(instanceMultiplier); })
        , m_Function(&draw)
    {
    }
    void operator()(uint32_t instanceMultiplier) const { m_Run(m_Function, instanceMultiplier); }

private:
    void (*m_Run)(const void* function, uint32_t instanceMultiplier);
    const void* m_Function;
};
