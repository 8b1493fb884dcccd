/*
 * Spreads nested timers over a ring of elapsed-time queries, of which one runs at a time. Record
 * ends the running query and starts one for the timer that is now innermost, while BeginFrame and
 * EndFrame note which query numbers belong to a frame. ResolveFrame adds each result to its timer
 * and to those around it. Frames must be resolved in the order of their recording, since each one
 * moves m_ResolvedCount to its own end.
 */
#include "Platform/OpenGL/Device/TimerQueriesGLES.h"

#include "Platform/OpenGL/GLApi.h"

void TimerQueriesGLES::Reset()
{
    Destroy();
    m_HasOverflown = false;
    m_IssuedCount = m_ResolvedCount = 0;
    m_CurrentTimer = -1;
    for (Frame& frame : m_Frames)
        frame = Frame();
    for (Timer& timer : m_Timers)
        timer = Timer();
}

void TimerQueriesGLES::Destroy()
{
    if (std::exchange(m_AreCreated, false))
        m_Api.glDeleteQueries(kQueryCount, m_Queries);
}

bool TimerQueriesGLES::Record(uint32_t timer, uint32_t mode)
{
    if (m_HasOverflown || timer >= kTimerCount || mode > kEnd)
        return false;
    if (!m_AreCreated)
        m_Api.glGenQueries(kQueryCount, m_Queries);
    m_AreCreated = true;
    if (m_CurrentTimer != -1)
        m_Api.glEndQuery(GL_TIME_ELAPSED);
    if (m_IssuedCount - m_ResolvedCount >= kQueryCount)
    {
        m_HasOverflown = true;
        m_CurrentTimer = -1;
        return false;
    }

    // With kEnd this is not the timer that ends, but another one that stays at 0. Passing the open
    // timer would wipe its parent before it is read below.
    m_Timers[timer] = Timer();
    if (mode == kBegin)
    {
        m_Timers[timer].parent = m_CurrentTimer;
        m_CurrentTimer = int32_t(timer);
    }
    else if (m_CurrentTimer == -1)
        return false;
    else
        m_CurrentTimer = m_Timers[m_CurrentTimer].parent;
    if (m_CurrentTimer == -1)
        return true;
    const uint32_t place = m_IssuedCount++ % kQueryCount;
    m_Api.glBeginQuery(GL_TIME_ELAPSED, m_Queries[place]);
    m_QueryTimers[place] = uint8_t(m_CurrentTimer);
    ++m_Timers[m_CurrentTimer].pendingCount;
    return true;
}

void TimerQueriesGLES::BeginFrame(uint32_t frame)
{
    if (frame < kFrameCount)
        m_Frames[frame] = {m_IssuedCount, m_IssuedCount, false};
}

void TimerQueriesGLES::EndFrame(uint32_t frame)
{
    if (!m_AreCreated || frame >= kFrameCount)
        return;
    GLint isDisjoint = 0; // the GPU has changed its speed meanwhile
    if (GetGLCaps().hasDisjointTimerQuery)
        m_Api.glGetIntegerv(GL_GPU_DISJOINT_EXT, &isDisjoint);
    if (m_CurrentTimer != -1) // its owner has not ended it
        m_Api.glEndQuery(GL_TIME_ELAPSED);
    m_Frames[frame].isValid = isDisjoint == 0 && !m_HasOverflown;
    m_Frames[frame].end = m_IssuedCount;
    m_HasOverflown = false;
    m_CurrentTimer = -1;
}

bool TimerQueriesGLES::ResolveFrame(uint32_t index, uint64_t& frequency)
{
    if (index >= kFrameCount)
        return false;
    Frame& frame = m_Frames[index];
    // The frame's own first moves on with each result taken, so a call that stops early resumes
    // there next time and adds nothing twice.
    for (; frame.isValid && frame.first != frame.end; ++frame.first)
    {
        const uint32_t place = frame.first % kQueryCount;
        GLuint isAvailable = 0;
        m_Api.glGetQueryObjectuiv(m_Queries[place], GL_QUERY_RESULT_AVAILABLE, &isAvailable);
        if (!isAvailable)
            return false;
        GLuint64 elapsed = 0;
        m_Api.glGetQueryObjectui64v(m_Queries[place], GL_QUERY_RESULT, &elapsed);
        --m_Timers[m_QueryTimers[place]].pendingCount;
        // Outer pieces of 2 and 1 ms around an inner one of 3 ms give the outer timer 6 ms and the
        // inner one 3.
        for (int32_t timer = m_QueryTimers[place]; timer != -1; timer = m_Timers[timer].parent)
            m_Timers[timer].elapsed += elapsed;
    }
    m_ResolvedCount = frame.end;
    frequency = 1'000'000'000;
    return frame.isValid;
}

bool TimerQueriesGLES::GetResults(uint64_t* out, uint32_t first, uint32_t count) const
{
    // Comparing with what is left avoids an overflow of first + count: from timer 250 on, at most
    // 6 can be asked for.
    if (!m_AreCreated || first > kTimerCount || count > kTimerCount - first)
        return false;
    for (uint32_t i = 0; i < count; ++i)
    {
        if (m_Timers[first + i].pendingCount != 0)
            return false;
        out[i] = 0 - m_Timers[first + i].elapsed;
    }
    return true;
}
