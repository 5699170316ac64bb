// References to object-manager ids, which tell the class of objects to which the values of a refnum type refer.
#pragma once
#include "tdcore/TDKinds.h"
#include "tdcore/TDRefCounted.h"

// May be null. TDOMIdImp.h has the functions of ids.
using TDOMIdImpPtr = TDCountedRef<TDOMIdImp>;

// References to ids of a known class; null for ids of other classes. T::IsKind decides.
template <class T>
class TDOMIdRead : public TDOMIdImpPtr {
public:
    TDOMIdRead() = default;
    explicit TDOMIdRead(const TDOMIdImpPtr& source)
        : TDOMIdImpPtr(source && T::IsKind(*source) ? source.Get() : nullptr) {}
    const T* Get() const { return static_cast<const T*>(m_object); }
    const T* operator->() const { return Get(); }
    const T& operator*() const { return *Get(); }
    static TDOMIdRead Unchecked(TDOMIdImp* object) {
        TDOMIdRead reference;
        reference.Assign(object);
        return reference;
    }
};

template <class T>
class TDOMIdWrite : public TDOMIdImpPtr {  // also null for the shared copy of an id
public:
    TDOMIdWrite() = default;
    explicit TDOMIdWrite(const TDOMIdImpPtr& source)
        : TDOMIdImpPtr(source && T::IsWritable(*source) && T::IsKind(*source) ? source.Get() : nullptr) {}
    T* Get() const { return static_cast<T*>(m_object); }
    T* operator->() const { return Get(); }
    T& operator*() const { return *Get(); }
    operator TDOMIdRead<T>() const { return TDOMIdRead<T>::Unchecked(m_object); }
    static TDOMIdWrite Unchecked(TDOMIdImp* object) {
        TDOMIdWrite reference;
        reference.Assign(object);
        return reference;
    }
};
