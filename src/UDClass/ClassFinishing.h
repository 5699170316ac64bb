// Classes come into memory while VIs that use them are loaded, and before the values of those are made. Their methods
// use the classes in turn: so they come when the outermost class is there with all that it needs, and then programs can
// call them. For the UI thread.
#pragma once

class LoadState;
class UDClassLibrary;

class ClassLoad {  // around the loading of a class
public:
    explicit ClassLoad(LoadState& load);
    ~ClassLoad();  // the outermost one loads the methods of all that have come
    ClassLoad(const ClassLoad&) = delete;
    ClassLoad& operator=(const ClassLoad&) = delete;

private:
    LoadState& m_load;
};

void ClassToFinish(UDClassLibrary& library);  // it is new, or has got a method
void ForgetClassToFinish(const UDClassLibrary& library);
