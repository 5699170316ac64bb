// Loads classes while VIs that use them are loaded, before values of the classes are made. Since methods use classes in
// turn, they are loaded when the outermost class is complete. Then programs can call them. For the UI thread.
#pragma once

class LoadState;
class UDClassLibrary;

class ClassLoad {  // must exist while a class is being loaded
public:
    explicit ClassLoad(LoadState& load);
    ~ClassLoad();  // the outermost one loads the methods of all new classes
    ClassLoad(const ClassLoad&) = delete;
    ClassLoad& operator=(const ClassLoad&) = delete;

private:
    LoadState& m_load;
};

void ClassToFinish(UDClassLibrary& library);  // call it for a new class, or one with a new method
void ForgetClassToFinish(const UDClassLibrary& library);
