// The one exception of the engine's class code: an error code with its context. C functions turn it into the code:
//
//     return TryMgErr([&] { *out = LoadStrip(path); });
#pragma once
#include <exception>

#include "mgcore/MgTypes.h"
#include "mgcore/StackChain.h"

class QXExcept : public std::exception {
public:
    QXExcept(MgErr code, const char* detail, const char* file, int32_t line);
    ~QXExcept() override;
    const char* what() const noexcept override;
    virtual MgErr GetErrorCode() const;
    virtual const char* GetFileName() const;
    virtual int32_t GetLineNumber() const;
    virtual const char* GetDetail() const;
    virtual const StackChain& GetStackChain() const;  // the call stack where the exception was made

private:
    MgErr m_code;
    char m_detail[128];
    char m_file[32];  // the last 31 characters of the path
    int32_t m_line;
    char m_description[256];
    StackChainFS<16> m_stack;
};

// Call it only inside a catch block. Converts the current exception, stores it in out, and answers out. Anything but a
// std::exception is reported and thrown again.
QXExcept& GetExceptionInCatch(QXExcept& out, const char* file, int32_t line);

[[noreturn]] void ThrowQXExcept(MgErr code, const char* detail, const char* file, int32_t line);

#define ThrowMgErr(code, detail) ThrowQXExcept(code, detail, QX_SOURCE_NAME, __LINE__)

// Runs work, which returns an MgErr or nothing. An exception becomes the result.
template <class Work>
MgErr TryMgErr(Work work) {
    try {
        if constexpr (requires { MgErr{work()}; }) return work();
        else work();
        return kErrNone;
    } catch (...) {
        QXExcept caught(kErrNone, "", __FILE__, __LINE__);
        return GetExceptionInCatch(caught, __FILE__, __LINE__).GetErrorCode();
    }
}
